/*
 * Runs a search through a list of engines and gathers why the unsuccessful ones failed. A request
 * is first looked up among recent results, then among the chains now running, and only then starts
 * a chain of its own. The map of running chains is the shared state: an entry is made when a chain
 * starts and removed when it ends, whatever the outcome. Engine errors become entries in the
 * outcome instead of being thrown.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { HostSpacing } from "../../../../research-network/host-spacing";
import type { RecentResults } from "../../../../research-network/recent-results";
import { ResearchNetworkError } from "../../../../research-network/research-errors";
import { type EngineAdapter, EngineUnavailableError, type FoundPage, type SearchHit } from "./engines/engine";

const PER_ENGINE_RESULT_CAP = 10;

export interface EngineFailure {
  engine: string;
  reason: "timeout" | "anti-bot" | "empty" | "http" | "network";
  /** For the author. */
  detail: string;
}

export interface ChainOutcome {
  hits: SearchHit[];
  /** Of the engines that were asked before the one that answered. */
  failures: EngineFailure[];
  /** The engine that answered. */
  engine?: string;
  fromCache: boolean;
}

export interface SearchChainNeeds {
  recent: RecentResults<ChainOutcome>;
  spacing: HostSpacing;
}

interface RunningChain {
  outcome: Promise<ChainOutcome>;
  signal?: AbortSignal;
}

/** Asks one engine after another until one finds something. Whoever asks the same meanwhile gets the same answer. */
export function createSearchChain({ recent, spacing }: SearchChainNeeds) {
  const running = new Map<string, RunningChain>();

  const runChainOnce = async (
    query: string,
    adapters: readonly EngineAdapter[],
    signal?: AbortSignal,
  ): Promise<ChainOutcome> => {
    const failures: EngineFailure[] = [];
    for (const adapter of adapters) {
      // A stop during an engine's search is caught below like other errors, so this check is what
      // keeps the next engine from being asked. The failures so far are still returned.
      if (signal?.aborted) break;
      // A turn is taken for each of the adapter's hosts in advance, because the adapter chooses
      // among them by itself.
      for (const host of adapter.hosts) await spacing.acquire(host);
      try {
        const hits = firstHits(await adapter.search(query, signal), adapter.id);
        return { hits, failures, engine: adapter.id, fromCache: false };
      } catch (error) {
        failures.push(describeEngineFailure(adapter.id, error));
      }
    }
    return { hits: [], failures, fromCache: false };
  };

  const start = (key: string, run: () => Promise<ChainOutcome>, signal?: AbortSignal): RunningChain => {
    const finish = async () => {
      try {
        const outcome = await run();
        // Only a search that found something is remembered; a failed one is tried afresh next
        // time.
        if (outcome.engine) recent.set(key, outcome);
        return outcome;
      } finally {
        running.delete(key);
      }
    };
    // finish() starts at once, but its await puts off the delete until after the set below, even
    // when there are no engines to ask.
    const chain = { outcome: finish(), signal };
    running.set(key, chain);
    return chain;
  };

  return async function runSearchChain(
    text: string,
    adapters: readonly EngineAdapter[],
    searxngUrls: readonly string[] = [],
    signal?: AbortSignal,
  ): Promise<ChainOutcome> {
    const query = text.trim();
    if (!query) return NOTHING_FOUND;
    // The order of the engines belongs to the key: "bing,ddg" and "ddg,bing" are different
    // searches.
    const key = [query, adapters.map(({ id }) => id).join(","), searxngUrls.join("|")].join("\0");
    // Comes round again when a joined chain was ended by its own caller. If A starts, B joins and
    // A stops, B looks anew and starts a chain or joins one begun meanwhile.
    while (!signal?.aborted) {
      const known = recent.get(key);
      if (known) return { ...known, fromCache: true };
      const joined = running.get(key);
      // Nothing is awaited between the lookup and the entry made by start, so two callers cannot
      // both begin the same chain.
      if (!joined) return start(key, () => runChainOnce(query, adapters, signal), signal).outcome;
      const outcome = await unlessStopped(joined.outcome, signal);
      // One that ended because its own caller stopped says nothing about the engines.
      if (outcome && (outcome.engine || !joined.signal?.aborted)) return outcome;
    }
    return NOTHING_FOUND;
  };
}

/**
 * One object for all empty answers, so its lists must not be changed by whoever receives it.
 */
const NOTHING_FOUND: ChainOutcome = { hits: [], failures: [], fromCache: false };

/** Each address once. */
function firstHits(found: readonly FoundPage[], engine: string): SearchHit[] {
  const byAddress = new Map<string, SearchHit>();
  // The first page with an address wins. Duplicates go before the cut to ten, so twelve pages with
  // three repeats give nine hits.
  for (const page of found) if (!byAddress.has(page.url)) byAddress.set(page.url, { ...page, engine });
  return [...byAddress.values()].slice(0, PER_ENGINE_RESULT_CAP);
}

/** Nothing when the signal comes first. */
async function unlessStopped<Result>(work: Promise<Result>, signal?: AbortSignal): Promise<Result | undefined> {
  // The work itself runs on when the signal wins, as others may be waiting for it. A signal that
  // was already aborted would fire no event here; the caller checks for that just before.
  if (!signal) return work;
  let stop: (() => void) | undefined;
  const stopped = new Promise<undefined>((resolve) => {
    stop = () => resolve(undefined);
    signal.addEventListener("abort", stop);
  });
  try {
    return await Promise.race([work, stopped]);
  } finally {
    // Without this, a signal that outlives many searches would gather a listener from each.
    if (stop) signal.removeEventListener("abort", stop);
  }
}

function describeEngineFailure(engine: string, error: unknown): EngineFailure {
  const detail = errorMessage(error);
  if (error instanceof EngineUnavailableError) return { engine, reason: error.reason, detail };
  // Errors of other kinds count as "network", as do research errors whose reason has no
  // counterpart in EngineFailure, such as "abort" or "body-too-large".
  const reason = error instanceof ResearchNetworkError ? error.reason : "network";
  if (reason === "timeout") return { engine, reason, detail };
  return { engine, reason: reason === "http-status" ? "http" : "network", detail };
}
