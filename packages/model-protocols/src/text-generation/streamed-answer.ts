import type { DeltaCallback, GenerationDelta } from "../delta-callback";

/** An answer as far as it has arrived. */
export class StreamedAnswer {
  text = "";
  reasoning = "";
  toolCallCount = 0;
  /** Whether the provider closed the answer, so that nothing of it is missing. */
  isComplete = false;
  /** When the first piece came, on the clock of `performance.now()`. */
  begunAt: number | undefined;

  constructor(private readonly onDelta?: DeltaCallback) {}

  add(piece: GenerationDelta): void {
    this.begunAt ??= performance.now();
    if (piece.type === "text") this.text += piece.delta;
    else if (piece.type === "reasoning") this.reasoning += piece.delta;
    else if (piece.toolName !== undefined) this.toolCallCount++;
    this.onDelta?.(piece);
  }
}
