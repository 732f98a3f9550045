const ENGINE_MIN_INTERVAL_MS = 500;

export interface HostSpacing {
  /** Waits until the host may be called again, and counts the call as made. */
  acquire(host: string): Promise<void>;
}

/** Keeps successive calls to one host apart, whoever makes them. */
export function createHostSpacing(minIntervalMs = ENGINE_MIN_INTERVAL_MS): HostSpacing {
  const lastCalls = new Map<string, number>();
  const waitMs = (host: string): number => {
    const last = lastCalls.get(host);
    return last === undefined ? 0 : minIntervalMs - (performance.now() - last);
  };
  return {
    async acquire(host) {
      // Looked at again after each sleep: of two callers who wake together, the second finds a fresh call.
      for (let wait = waitMs(host); wait > 0; wait = waitMs(host)) await sleep(Math.ceil(wait));
      lastCalls.set(host, performance.now());
    },
  };
}

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
