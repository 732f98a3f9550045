import { givenFields } from "../../record-rules/given-fields";
import { groupByKey } from "../../record-rules/keyed-list";
import { resolvePromiseFulfillment } from "../../story-ledgers/promise-progress";
import type { PromiseBeat, PromiseEntry, PromiseRegistry, PromiseStatus } from "../../story-ledgers/promise-records";
import { isFilledText, recordsIn } from "../../text/record";

/** What the story owes its reader, and how far it has come with it. */
export interface PromiseCandidate {
  id: string;
  title: string;
  summary?: string;
  derivedStatus: PromiseStatus;
  autoFulfill: boolean;
  deadlineEpisodeId?: string;
  plantEpisodeIds: string[];
  payoffBeatCount: number;
  /** Advances and setbacks. */
  echoedBeatCount: number;
  /** Still open although its episode is over. */
  deadlinePassed: boolean;
}

/** Damaged entries of the stored registry are passed over. */
export function collectPromiseCandidates(
  promiseRegistry: Pick<PromiseRegistry, "promises" | "beats"> | null | undefined,
  currentEpisodeId: string | undefined,
  indexByEpisodeId: ReadonlyMap<string, number> | undefined,
): PromiseCandidate[] {
  const indexOf = (episodeId: string | undefined) => (episodeId ? indexByEpisodeId?.get(episodeId) : undefined);
  const currentIndex = indexOf(currentEpisodeId);
  const beatsByPromise = groupByKey(recordsIn(promiseRegistry?.beats) as PromiseBeat[], (beat) => beat.promiseId);
  const promises = recordsIn(promiseRegistry?.promises) as PromiseEntry[];
  return promises
    .filter(({ id, title }) => isFilledText(id) && isFilledText(title))
    .map((promise) => {
      const beats = beatsByPromise.get(promise.id) ?? [];
      const planted = beats.filter(({ kind }) => kind === "plant").map(({ episodeId }) => episodeId);
      const derivedStatus = resolvePromiseFulfillment(promise, beats);
      const deadlineIndex = indexOf(promise.deadlineEpisodeId);
      const deadlineIsOver = deadlineIndex !== undefined && currentIndex !== undefined && deadlineIndex < currentIndex;
      return givenFields({
        id: promise.id,
        title: promise.title,
        summary: promise.summary || undefined,
        derivedStatus,
        autoFulfill: promise.autoFulfill,
        deadlineEpisodeId: promise.deadlineEpisodeId || undefined,
        plantEpisodeIds: [...new Set(planted.filter(isFilledText))],
        payoffBeatCount: beats.filter(({ kind }) => kind === "payoff").length,
        echoedBeatCount: beats.filter(({ kind }) => kind === "advance" || kind === "setback").length,
        deadlinePassed: derivedStatus === "open" && deadlineIsOver,
      });
    });
}
