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

export function errorMessage(thrown: unknown): string {
  return thrown instanceof Error ? thrown.message : String(thrown);
}
