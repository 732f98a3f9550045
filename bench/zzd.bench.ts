/*
 * Prints how long chapter tools take on a story of 3,000 planned chapters, and how long they hold
 * up the event loop. The ledgers are filled in one transaction with 100 changes and 50 mentions
 * for each chapter, then the last chapter's summary is materialized once before the timed runs.
 * Each run reports its duration, the longest event loop delay and the garbage collection that fell
 * into it.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { MergedMentionRow } from "@tessary/shared-contracts";
import { openChapterLedgers } from "../tests/support/chapter-ledgers";
import { sampleDocument } from "../tests/support/sample-project";
import { measure, record } from "./measure";

const CHAPTERS = 3_000;
const SUBJECTS = 1_500;
const LAST = `e${CHAPTERS}`;

const { database, mentionStore, projectId, plan, tell, call, close, worldStore, projectDocuments, folder } = await openChapterLedgers();
const document = sampleDocument({ chapters: CHAPTERS, charactersPerChapter: 4_000 });
plan(document);
const episodeIds = document.episode_outlines?.map(({ id }) => id) ?? [];
/**
 * The first 20 of a chapter's 100 changes go to the hero. The other 80 fall on different
 * characters, because 13 times 80 stays below 1,500.
 */
const subjectOf = (chapter: number, place: number) =>
  place < 20 ? "character:hero" : `character:${(chapter * 7 + place * 13) % SUBJECTS}`;
/**
 * Every third place is only mentioned, which makes 17 of the 50 rows. The step of 31 shares no
 * factor with 1,500, so no character comes twice in a chapter.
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


import { beatsAround } from "../apps/desktop/shell/main/story/chapter-summaries/promise-beats";
import { assembleChapterStateSummary, buildAppearanceGapStats } from "@tessary/shared-contracts";
const last = episodeIds.at(-1) ?? LAST;
const t = <T>(n: string, f: () => T): T => { f(); const a = performance.now(); const r = f(); console.log(n, (performance.now() - a).toFixed(1)); return r; };
await call("materialize_chapter_summary", { episodeId: last });

import { readLedgerInTurns } from "../apps/desktop/shell/main/story/mentions/ledger-view";
import { PerformanceObserver } from "node:perf_hooks";
/**
 * Shared by the observer, which adds to it, and by run, which empties it before each round.
 */
const gcs: number[] = [];
new PerformanceObserver((l) => { for (const e of l.getEntries()) gcs.push(e.duration); }).observe({ entryTypes: ["gc"] });
/**
 * The duration is taken before the 5 ms wait, so the wait does not count. The wait gives the
 * observer and the delay monitor a turn to deliver what they saw. Delays come in nanoseconds,
 * hence the division by 1e6. The 0 in Math.max keeps a round without any collection from printing
 * -Infinity.
 */
const run = async (n: string, f: () => unknown) => { for (let i = 0; i < 3; i++) { gcs.length = 0; const d = monitorEventLoopDelay({ resolution: 1 }); d.enable(); const a = performance.now(); await f(); const took = performance.now() - a; await new Promise((r) => setTimeout(r, 5)); d.disable(); console.log(n, took.toFixed(0), "pause", (d.max / 1e6).toFixed(0), "gc max", Math.max(0, ...gcs).toFixed(0), "gc sum", gcs.reduce((x, y) => x + y, 0).toFixed(0)); } };
await run("read", () => readLedgerInTurns({ mentionStore }, projectId, {}));
await run("call", () => call("query_mentions", {}));
await run("gap", () => call("query_mentions", { view: "gap_stats" }));
await run("materialize", () => call("materialize_chapter_summary", { episodeId: last }));
await run("sum", () => call("query_chapter_summary", { episodeIds: episodeIds.slice(-50) }));
await close();
