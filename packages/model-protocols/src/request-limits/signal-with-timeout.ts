import { setMaxListeners } from "node:events";

/** Aborts with the reason of whichever comes first: the caller's signal, or a "TimeoutError" with this message. */
export function signalWithTimeout(signal: AbortSignal | undefined, ms: number, message = "Timed out"): AbortSignal {
  if (signal?.aborted) return signal;
  // Not AbortSignal.any with AbortSignal.timeout: Node collects that as garbage before it fires, and the call never ends.
  const first = new AbortController();
  const timer = setTimeout(() => first.abort(new DOMException(message, "TimeoutError")), ms);
  timer.unref();
  const followCaller = () => {
    clearTimeout(timer);
    first.abort(signal?.reason);
  };
  // One signal serves a whole chapter, and each of its calls listens until its time is up: that is no leak.
  if (signal) setMaxListeners(0, signal);
  signal?.addEventListener("abort", followCaller, { once: true, signal: first.signal });
  return first.signal;
}
