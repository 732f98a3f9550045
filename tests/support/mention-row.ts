import type { TessaryMentionRow } from "@tessary/shared-contracts";

/** The ledger's record of a card that the chapter `e<episode>` shows in person. */
export function mentionRow(entryId: string, episode: number): TessaryMentionRow {
  return {
    projectId: "p1",
    episodeId: `e${episode}`,
    entryId,
    presence: "present",
    declared: 1,
    presenceShot: 0,
    coarseHit: 1,
    planLinked: 0,
    coarseCount: 2,
    stateChanged: 0,
    source: "full",
    updatedAt: "2031-01-01",
  };
}
