import { ABORT_ERROR_NAME, isAbortError } from "@tessary/shared-contracts";

export function createAbortError(message = "Aborted"): Error {
  return new DOMException(message, ABORT_ERROR_NAME);
}

/** Keeps the signal's own reason where that is an abort error, so that its message reaches the author. */
export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw isAbortError(signal.reason) ? signal.reason : createAbortError();
}
