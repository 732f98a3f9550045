import type { DeltaCallback, GenerationDelta } from "../delta-callback";
import { ProtocolHttpError } from "../failures/protocol-errors";

/** In characters, of the text or the reasoning. Ten times what any model writes: one that gets here never stops. */
export const LONGEST_ANSWER = 1_000_000;

/** An answer as far as it has arrived. */
export class StreamedAnswer {
  text = "";
  reasoning = "";
  toolInput = "";
  toolCallCount = 0;
  /** Whether the provider closed the answer, so that nothing of it is missing. */
  isComplete = false;
  /** When the first piece came, on the clock of `performance.now()`. */
  begunAt: number | undefined;

  constructor(private readonly onDelta?: DeltaCallback) {}

  add(piece: GenerationDelta): void {
    this.begunAt ??= performance.now();
    if (piece.type === "tool") {
      this.toolInput += piece.delta;
      if (piece.toolName !== undefined) this.toolCallCount++;
    } else {
      this[piece.type] += piece.delta;
    }
    this.onDelta?.(piece);
    if (Math.max(this.text.length, this.reasoning.length) > LONGEST_ANSWER) throw endlessAnswer();
  }
}

/** With the status of a success: nobody should ask again. */
export function endlessAnswer(): ProtocolHttpError {
  return new ProtocolHttpError(`The answer is longer than ${LONGEST_ANSWER} characters and was ended there`, 200);
}
