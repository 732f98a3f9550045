import { parseJson, recordOf } from "@tessary/shared-contracts";
import { readTextWithCap } from "../../../../research-network/capped-body";
import type { NetFetch } from "../../../../research-network/research-fetch";

const SEARXNG_PROBE_TIMEOUT_MS = 2000;
const SEARXNG_PROBE_MISS_TTL_MS = 60_000;
const PROBE_BODY_MAX_BYTES = 64 * 1024;

export type LocalInstance = ReturnType<typeof createLocalInstance>;

/** Whether the author runs a search instance on this computer. */
export function createLocalInstance(address: string, netFetch: NetFetch, now: () => number = Date.now) {
  let known: { hit: boolean; at: number } | undefined;

  const answers = async (signal?: AbortSignal): Promise<boolean> => {
    const url = `${address}/search?q=test&format=json`;
    const headers = { accept: "application/json" };
    try {
      const response = await netFetch(url, { headers }, { signal, timeoutMs: SEARXNG_PROBE_TIMEOUT_MS });
      const reply = parseJson(await readTextWithCap(response, PROBE_BODY_MAX_BYTES));
      return response.ok && Array.isArray(recordOf(reply)?.results);
    } catch {
      return false;
    }
  };

  return {
    /** Found once, it counts as there. One that was not found is looked for again after a minute. */
    async probeSearxngLocalhost(signal?: AbortSignal): Promise<boolean> {
      if (known && (known.hit || now() - known.at < SEARXNG_PROBE_MISS_TTL_MS)) return known.hit;
      const hit = await answers(signal);
      // A search that was stopped says nothing about the instance.
      if (hit || !signal?.aborted) known = { hit, at: now() };
      return hit;
    },

    resetSearxngLocalhostProbe(): void {
      known = undefined;
    },
  };
}
