/*
 * Fills the ledgers of a 3,000-chapter novel with state changes and mentions, then times the tools
 * that summarise chapters, record mentions and query them. The plan comes first because the rest
 * is written under the episode ids of its outlines. The tools go through a helper that times the
 * work and then runs it again to find its longest step, so the work must bear repetition.
 */
import type { MergedMentionRow } from "@tessary/shared-contracts";
import { openChapterLedgers } from "../tests/support/chapter-ledgers";
import { sampleDocument } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3_000;
const SUBJECTS = 1_500;

const { database, mentionStore, projectId, plan, tell, call, close } = await openChapterLedgers();
const document = sampleDocument({ chapters: CHAPTERS, charactersPerChapter: 4_000 });
plan(document);
const episodeIds = document.episode_outlines?.map(({ id }) => id) ?? [];
/**
 * The first ten of a chapter's hundred changes go to the hero, the others spread over the cards:
 * chapter 1, place 10 gives 7 + 130, so character:137.
 */
const subjectOf = (chapter: number, place: number) =>
  place < 10 ? "character:hero" : `character:${(chapter * 7 + place * 13) % SUBJECTS}`;
/**
 * 31 shares no divisor with 1,500, so the fifty mentions of a chapter name fifty different cards.
 * Over 3,000 chapters a card comes up 100 times.
 */
const mention = (chapter: number, place: number): MergedMentionRow => ({
  entryId: `character:${(chapter * 7 + place * 31) % SUBJECTS}`,
  presence: place % 3 === 0 ? "mentioned" : "present",
  declared: 1,
  presenceShot: 0,
  coarseHit: 1,
  planLinked: 0,
  coarseCount: 2,
  stateChanged: 0,
  source: "full",
});
const changesOf = (chapter: number) =>
  Array.from({ length: 100 }, (_, place) => ({
    subjectId: subjectOf(chapter, place),
    path: `/facts/${(chapter * 7 + place) % 400}`,
  }));
database.transaction(() => {
  for (const [chapter, episodeId] of episodeIds.entries()) {
    const patches = changesOf(chapter);
    // Cutting ten characters removes the prefix "character:", so character:137 is named 林晚137. The
    // hero is listed ten times, once for each of his changes.
    tell(
      episodeId,
      chapter * 10,
      patches,
      patches.map(({ subjectId }) => ({ id: subjectId, type: "character", name: `林晚${subjectId.slice(10)}` })),
    );
    const rows = new Map(Array.from({ length: 50 }, (_, place) => [place, mention(chapter, place)]));
    mentionStore.upsertEpisodeMentions(projectId, episodeId, [...rows.values()], []);
  }
});

/** Also tells how long everybody else had to wait at a time. */
async function measureWithPauses(name: string, work: () => Promise<unknown>): Promise<void> {
  await measure(name, work);
  record({ name: "… its longest step", took: await longestStep(work), limitMs: 50 });
}

const last = episodeIds.at(-1) ?? "";
await measureWithPauses("summary of a novel's last chapter", () =>
  call("materialize_chapter_summary", { episodeId: last }),
);
// Makes the last fifty summaries outside the clock, so that the query below is timed with them
// already made.
for (const episodeId of episodeIds.slice(-50)) await call("materialize_chapter_summary", { episodeId });
await measureWithPauses("50 summaries for a chapter run", () =>
  call("query_chapter_summary", { episodeIds: episodeIds.slice(-50) }),
);
// The draft has 7 × 600 = 4,200 characters.
await measureWithPauses("mentions of a chapter recorded", () =>
  call("record_episode_mentions", { episodeId: last, draftText: "林晚走过断桥。".repeat(600) }),
);
await measureWithPauses("all 150,000 mentions for a chapter run", () => call("query_mentions", {}));
await measureWithPauses("who has been away for longest", () => call("query_mentions", { view: "gap_stats" }));
await measure("how often 1,500 cards appear", () => mentionStore.getMentionAggregates(projectId), { limitMs: 100 });
await close();
