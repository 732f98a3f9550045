/** Whichever component raised it, an error of this name ends a run as aborted and not as failed. */
const ABORT_ERROR_NAME = "AbortError";

export function createAbortError(message = "Aborted"): Error {
  return new DOMException(message, ABORT_ERROR_NAME);
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === ABORT_ERROR_NAME;
}

/** Keeps the signal's own reason where that is an abort error, so that its message reaches the author. */
export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw isAbortError(signal.reason) ? signal.reason : createAbortError();
}
