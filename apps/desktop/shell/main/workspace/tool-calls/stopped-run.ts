import { createAbortError } from "@tessary/desktop-agent";

/** With the signal's own reason, whatever kind of error that is. */
export function throwIfStopped({ aborted, reason }: AbortSignal): void {
  if (aborted) throw reason instanceof Error ? reason : createAbortError();
}
