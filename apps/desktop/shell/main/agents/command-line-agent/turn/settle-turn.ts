import { ProtocolHttpError, ProtocolTimeoutError } from "@tessary/model-protocols";
import { errorMessage } from "@tessary/shared-contracts";
import { type ErrorOutput, keepErrorOutput } from "./error-output";
import { classifyCliError, createCliAbortError } from "./failures";
import type { EndedTurn } from "./read-stream";
import type { SetTimer, TurnSession } from "./turn-session";

export interface TurnLimits {
  signal?: AbortSignal;
  /** Ends a turn that the agent itself should have ended before. */
  outerBeltMs: number;
  setTimer: SetTimer;
}

/** Each way of using the agent has its own messages. */
export interface TurnWords {
  /** With it the messages about the process begin. */
  subject: string;
  timeout: string;
}

/** What a listener does with the turn. Whatever comes after its first end is ignored. */
export interface RunningTurn<Result> {
  succeed(result: Result): void;
  fail(error: unknown): void;
  readonly isSettled: boolean;
  errorOutput: ErrorOutput;
}

export interface TurnTaps {
  onLine(line: string): void;
  onStderr?(chunk: string): void;
  /** Called once, before anybody hears how the turn ended. */
  onEnd(): void;
}

/**
 * Writes one line to the process and listens until the turn has ended, by its taps or by an exit, a stop, the deadline or
 * a failed write. Then belt, abort listener and taps are gone.
 */
export function settleTurn<Result>(
  session: TurnSession,
  input: { line: string; hashes: readonly string[] },
  { signal, outerBeltMs, setTimer }: TurnLimits,
  words: TurnWords,
  listen: (turn: RunningTurn<Result>) => TurnTaps,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const errorOutput = keepErrorOutput();
    let isSettled = false;
    const settle = (end: () => void) => {
      if (isSettled) return;
      isSettled = true;
      belt.clear();
      signal?.removeEventListener("abort", abort);
      session.setLineTap(undefined);
      session.setStderrTap(undefined);
      session.setExitObserver(undefined);
      taps.onEnd();
      end();
    };
    const fail = (error: unknown) => settle(() => reject(error));
    const failAndInvalidate = (error: unknown, reason: string) => {
      if (isSettled) return;
      fail(error);
      session.invalidate(reason);
    };
    const abort = () => failAndInvalidate(createCliAbortError(), "abort");
    const belt = setTimer(
      () => failAndInvalidate(new ProtocolTimeoutError(words.timeout), "outer-belt-timeout"),
      outerBeltMs,
    );

    let isCommitted = false;
    const commit = () => {
      if (!isCommitted) session.commitSeenHashes(input.hashes);
      isCommitted = true;
    };
    // A process that has answered knows the line, even if the pipe has not reported it written yet.
    const endByAnswer = (end: () => void) => {
      if (!isSettled) commit();
      settle(end);
    };

    const taps = listen({
      succeed: (result) => endByAnswer(() => resolve(result)),
      fail: (error) => endByAnswer(() => reject(error)),
      get isSettled() {
        return isSettled;
      },
      errorOutput,
    });
    session.setLineTap((line) => {
      try {
        taps.onLine(line);
      } catch (error) {
        // Nobody else would catch it, and the program would end with the turn.
        failAndInvalidate(error, "output-not-taken");
      }
    });
    session.setStderrTap((chunk) => {
      errorOutput.append(chunk);
      taps.onStderr?.(chunk);
    });
    session.setExitObserver((exitCode) => fail(exitError(words.subject, exitCode, errorOutput)));
    if (isSettled) return;

    if (signal?.aborted) return abort();
    signal?.addEventListener("abort", abort);
    session.writeLine(input.line).then(commit, (error: unknown) => {
      const message = `${words.subject} stdin write failed: ${errorMessage(error)}`;
      failAndInvalidate(new ProtocolHttpError(message, 502), "stdin-write-failed");
    });
  });
}

/** Its cause is the last thing that the process said, so that the author reads why it ended. */
function exitError(subject: string, exitCode: number | undefined, errorOutput: ErrorOutput): Error {
  const message = `${subject} process exited (code ${exitCode ?? "null"}) before the turn result`;
  const error = new ProtocolHttpError(message, 502, errorOutput.excerpt());
  const lastLine = errorOutput.lastLine();
  if (lastLine) error.cause = new Error(lastLine);
  return error;
}

const UNFINISHED_STATUSES = ["WAITING", "RUNNING", "INVALID"];

/** The error of a turn that ended without success. A process that is left in the middle of something is not used again. */
export function failureOfOutcome(
  session: TurnSession,
  outcome: Exclude<EndedTurn, { kind: "success" }>,
  excerpt: string,
): Error {
  if (outcome.kind !== "error") {
    session.invalidate("turn-canceled");
    return createCliAbortError();
  }
  const { status, message } = outcome;
  if (UNFINISHED_STATUSES.includes(status)) session.invalidate(`turn-status-${status}`);
  return classifyCliError(message, excerpt);
}
