/** Aborts with the reason of whichever comes first: the caller's signal or the time-out. */
export function signalWithTimeout(signal: AbortSignal | undefined, ms: number): AbortSignal {
  const timeout = AbortSignal.timeout(ms);
  if (!signal) return timeout;
  if (signal.aborted) return signal;
  // Not AbortSignal.any: Node collects its time-out as garbage before it fires, and the call never ends.
  const first = new AbortController();
  for (const source of [signal, timeout])
    source.addEventListener("abort", () => first.abort(source.reason), { once: true, signal: first.signal });
  return first.signal;
}
