import { givenFields } from "../../record-rules/given-fields";
import type { PromiseBeat, PromiseEntry, PromiseRegistry, PromiseStatus } from "../../story-ledgers/promise-records";
import { type BookPlaces, promisesAfter } from "../../story-ledgers/promises-by-chapter";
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

/** More than a model can keep in mind. */
const MOST_CANDIDATES = 40;

/** What the story owes by the current episode. Damaged entries of the stored registry are passed over. */
export function collectPromiseCandidates(
  promiseRegistry: Pick<PromiseRegistry, "promises" | "beats"> | null | undefined,
  currentEpisodeId: string | undefined,
  places: BookPlaces,
): PromiseCandidate[] {
  const beats = recordsIn(promiseRegistry?.beats) as PromiseBeat[];
  const promises = (recordsIn(promiseRegistry?.promises) as PromiseEntry[]).filter(
    ({ id, title }) => isFilledText(id) && isFilledText(title),
  );
  return promisesAfter({ promises, beats }, places, places.indexById.get(currentEpisodeId ?? ""))
    .filter(({ isOwed }) => isOwed)
    .slice(0, MOST_CANDIDATES)
    .map(({ promise, status, beats: told, isOverdue }) => {
      const planted = told.filter(({ kind }) => kind === "plant").map(({ episodeId }) => episodeId);
      return givenFields({
        id: promise.id,
        title: promise.title,
        summary: promise.summary || undefined,
        derivedStatus: status,
        autoFulfill: promise.autoFulfill,
        deadlineEpisodeId: promise.deadlineEpisodeId || undefined,
        plantEpisodeIds: [...new Set(planted.filter(isFilledText))],
        payoffBeatCount: told.filter(({ kind }) => kind === "payoff").length,
        echoedBeatCount: told.filter(({ kind }) => kind === "advance" || kind === "setback").length,
        deadlinePassed: isOverdue,
      });
    });
}
