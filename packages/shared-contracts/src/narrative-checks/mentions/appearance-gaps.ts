import { givenFields } from "../../record-rules/given-fields";
import { groupByKey } from "../../record-rules/keyed-list";
import { compareCodeUnits } from "../../text/code-unit-order";
import type { TessaryMentionRow } from "./mention-ledger";

/** The last change of one subject of the world state. */
export interface LastPatchFact {
  subjectId: string;
  storyTime: number;
  sliceId?: string;
}

/** The story time that a chapter covers, as far as it is known. */
export interface EpisodeStoryTimeWindow {
  episodeId: string;
  storyTimeStart?: number | null;
  storyTimeEnd?: number | null;
}

/** How long an entity has been away from the story. */
export interface AppearanceGapStat {
  entryId: string;
  /** What its last appearance was read from: the mention ledger or the world state. */
  basis: "mention" | "patches";
  lastEpisodeId?: string;
  lastStoryTime: number;
  storyTimeGap: number;
}

type LastAppearance = Pick<AppearanceGapStat, "basis" | "lastEpisodeId" | "lastStoryTime">;

/**
 * The longest absences first, seen from the story's present. The ledger decides where all chapters of an entity have a
 * story time; otherwise the world state does, if it knows the entity at all.
 */
export function buildAppearanceGapStats(
  mentions: readonly Pick<TessaryMentionRow, "entryId" | "episodeId">[],
  patches: readonly LastPatchFact[],
  windows: readonly EpisodeStoryTimeWindow[],
  anchorStoryTime: number,
  cap = 12,
  minGap = 1,
): AppearanceGapStat[] {
  const lastAppearances = new Map<string, LastAppearance>();
  for (const [subjectId, own] of groupByKey(patches, (patch) => patch.subjectId)) {
    lastAppearances.set(subjectId, latest(own.map(patchAppearance)));
  }
  const storyTimes = new Map(windows.map((window) => [window.episodeId, storyTimeOf(window)]));
  for (const [entryId, rows] of groupByKey(mentions, (row) => row.entryId)) {
    const dated = rows.flatMap(({ episodeId }): LastAppearance[] => {
      const lastStoryTime = storyTimes.get(episodeId);
      return lastStoryTime === undefined ? [] : [{ basis: "mention", lastEpisodeId: episodeId, lastStoryTime }];
    });
    const decides = dated.length === rows.length || !lastAppearances.has(entryId);
    if (dated.length > 0 && decides) lastAppearances.set(entryId, latest(dated));
  }
  return Array.from(lastAppearances, ([entryId, last]) => ({
    entryId,
    ...last,
    storyTimeGap: anchorStoryTime - last.lastStoryTime,
  }))
    .filter(({ storyTimeGap }) => storyTimeGap >= minGap)
    .sort((a, b) => b.storyTimeGap - a.storyTimeGap || compareCodeUnits(a.entryId, b.entryId))
    .slice(0, Math.max(0, cap));
}

/** A slice is named after its chapter, with a suffix behind the last colon. */
export function episodeIdOfSlice(sliceId: string | undefined): string | undefined {
  return /^([^:].*):/s.exec(sliceId ?? "")?.[1];
}

function patchAppearance({ storyTime, sliceId }: LastPatchFact): LastAppearance {
  return givenFields({ basis: "patches", lastEpisodeId: episodeIdOfSlice(sliceId), lastStoryTime: storyTime });
}

function storyTimeOf({ storyTimeStart, storyTimeEnd }: EpisodeStoryTimeWindow): number | undefined {
  return [storyTimeEnd, storyTimeStart].find((time): time is number => Number.isFinite(time));
}

/** The first of the latest. The list must not be empty. */
function latest(appearances: readonly LastAppearance[]): LastAppearance {
  return appearances.reduce((last, next) => (next.lastStoryTime > last.lastStoryTime ? next : last));
}
