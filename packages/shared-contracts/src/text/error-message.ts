import { z } from "zod";

/** A cause chain may be a ring. */
const MAX_DEPTH = 5;

/** Whichever component raised it, an error of this name ends a run as aborted and not as failed. */
export const ABORT_ERROR_NAME = "AbortError";

/** The error itself, then its causes, as far as they are errors. */
export function* errorWithCauses(thrown: unknown): Generator<Error> {
  let error = thrown;
  for (let depth = 0; depth < MAX_DEPTH && error instanceof Error; depth++) {
    yield error;
    error = error.cause;
  }
}

/** The message, with what its causes add to it: "fetch failed" alone tells nobody why. */
export function errorMessage(thrown: unknown): string {
  // Its own message is a page of JSON.
  if (thrown instanceof z.ZodError) return z.prettifyError(thrown);
  if (!(thrown instanceof Error)) return String(thrown);
  let message = "";
  for (const error of errorWithCauses(thrown)) {
    const reason = error.message || ("code" in error && String(error.code));
    if (reason && !message.includes(reason)) message += message ? `: ${reason}` : reason;
  }
  return message;
}

export function isAbortError(thrown: unknown): boolean {
  return thrown instanceof Error && thrown.name === ABORT_ERROR_NAME;
}
