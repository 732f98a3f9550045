/*
 * Sends one line to the agent's process and turns what comes back into a text with its usage, or
 * into an error. The line is prepared first; settleTurn then writes it and handles the deadline,
 * an abort and an exit. The callback passed to it feeds each output line to one stream and ends
 * the turn as soon as that stream has an outcome.
 */
import type { DeltaCallback } from "@tessary/model-protocols";
import type { GenerationUsage } from "@tessary/shared-contracts";
import { tagCliEmptySuccess } from "./empty-success";
import { isAuthError } from "./failures";
import { prepareStdinLine } from "./feeding";
import { followStream } from "./follow-stream";
import { failureOfOutcome, settleTurn } from "./settle-turn";
import type { SetTimer, TurnSession } from "./turn-session";

const LABEL = "[antigravity-cli]";

export interface TextTurnOptions {
  onDelta?: DeltaCallback;
  signal?: AbortSignal;
  outerBeltMs: number;
  warn?: (message: string) => void;
  info?: (message: string) => void;
  /** The agent began to use a tool of its own. */
  onToolStep?: () => void;
}

export interface TextTurn {
  text: string;
  usage?: GenerationUsage;
}

/** One turn of a conversation in plain text. */
export async function runTurnOnSession(
  session: TurnSession,
  segments: readonly string[],
  hashes: readonly string[],
  { onDelta, signal, outerBeltMs, warn, info, onToolStep }: TextTurnOptions,
  setTimer: SetTimer,
): Promise<TextTurn> {
  // Runs before settleTurn starts its timer, so the time spent here does not count towards
  // outerBeltMs. An abort that comes meanwhile is noticed before the line is written.
  const line = await prepareStdinLine(session, segments, hashes);
  const words = {
    subject: "antigravity-cli",
    timeout: `antigravity-cli turn exceeded ${outerBeltMs}ms (print-timeout + grace outer belt)`,
  };
  return settleTurn<TextTurn>(session, { line, hashes }, { signal, outerBeltMs, setTimer }, words, (turn) => {
    const stream = followStream({ label: LABEL, onDelta, warn, info });
    return {
      onLine(line) {
        const { toolStepStarted } = stream.take(line);
        if (toolStepStarted) {
          warn?.(
            `${LABEL} model invoked a built-in tool (step ${toolStepStarted.stepIndex}) — CLI form does not bridge Tessary tools; continuing`,
          );
          onToolStep?.();
        }
        const outcome = stream.outcome();
        if (outcome.kind === "no-result") return;
        const usage = stream.usage();
        // Without a usage the key is left out, not set to undefined.
        if (outcome.kind === "success") return turn.succeed({ text: outcome.text, ...(usage && { usage }) });

        const excerpt = turn.errorOutput.excerpt();
        const error = failureOfOutcome(session, outcome, excerpt);
        const isEmpty = outcome.kind === "error" && outcome.status === "EMPTY";
        // An EMPTY error is tagged, with its usage, unless the message or stderr points to a login
        // problem; then it stays a plain failure.
        if (isEmpty && !isAuthError(`${outcome.message}\n${excerpt}`)) tagCliEmptySuccess(error, usage);
        turn.fail(error);
      },
      onEnd: stream.end,
    };
  });
}
