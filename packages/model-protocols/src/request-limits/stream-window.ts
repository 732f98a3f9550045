import type { ResolvedModel } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { ProtocolTimeoutError } from "../failures/protocol-errors";

export const FIRST_EVENT_TIMEOUT_MS = 60_000;
export const BACKGROUND_FIRST_EVENT_TIMEOUT_MS = 240_000;

/** How long a stream may take to begin. */
export function streamWindowMs(model: Pick<ResolvedModel, "timeoutSeconds">, context: CallContext): number {
  return model.timeoutSeconds ? model.timeoutSeconds * 1000 : firstEventWindowMs(context);
}

export function firstEventWindowMs({ lane }: CallContext): number {
  return lane === "background" ? BACKGROUND_FIRST_EVENT_TIMEOUT_MS : FIRST_EVENT_TIMEOUT_MS;
}

export interface FirstEventGuard {
  /** For the request: aborts with the caller's signal, or when the window closes. */
  readonly signal: AbortSignal;
  readonly timeoutError: ProtocolTimeoutError;
  readonly timedOut: boolean;
  /** The stream has begun: from here on only the caller ends it. */
  clearTimer(): void;
  dispose(): void;
}

/** Gives a stream up that does not begin within its window. Whoever creates a guard disposes of it. */
export function createFirstEventGuard(signal: AbortSignal | undefined, ms: number): FirstEventGuard {
  const controller = new AbortController();
  const timeoutError = new ProtocolTimeoutError(`No stream event received within ${ms}ms (first-event timeout)`);
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    controller.abort(timeoutError);
  }, ms);
  const clearTimer = () => clearTimeout(timer);
  const passOnAbort = () => {
    clearTimer();
    controller.abort(signal?.reason);
  };

  if (signal?.aborted) passOnAbort();
  else signal?.addEventListener("abort", passOnAbort, { once: true });

  return {
    signal: controller.signal,
    timeoutError,
    get timedOut() {
      return timedOut;
    },
    clearTimer,
    dispose() {
      clearTimer();
      signal?.removeEventListener("abort", passOnAbort);
    },
  };
}
