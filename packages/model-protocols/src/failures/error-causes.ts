import { z } from "zod";
import { ProtocolTimeoutError } from "./protocol-errors";

/** A cause chain may be a ring. */
const MAX_DEPTH = 5;

/** The error itself, then its causes, as far as they are errors. */
export function* errorWithCauses(thrown: unknown): Generator<Error> {
  let error = thrown;
  for (let depth = 0; depth < MAX_DEPTH && error instanceof Error; depth++) {
    yield error;
    error = error.cause;
  }
}

export function findTimeoutError(thrown: unknown): ProtocolTimeoutError | undefined {
  for (const error of errorWithCauses(thrown)) if (error instanceof ProtocolTimeoutError) return error;
  return undefined;
}

export function isAbortLikeError(thrown: unknown): boolean {
  return thrown instanceof Error && thrown.name === "AbortError";
}

/** The reason of an aborted call, as an error that is recognised as an abort wherever it goes. */
export function abortErrorFromContext({ signal }: { signal?: AbortSignal }): Error {
  const reason: unknown = signal?.reason;
  return reason instanceof Error ? reason : new DOMException("This operation was aborted", "AbortError");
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
