/*
 * Times the labelling of 3,000 chapters, then the cutting into arcs and the counting that follow
 * from labels and facts. The first pass gets its labels from a test analyst that reads each
 * request. After that, labels and facts of known size are stored for the same chapters, so the arc
 * pass has an even load. The last measure calls the cutting function alone, without desk or
 * records.
 */
import { join } from "node:path";
import { DECON_HOOK_TYPES } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { runDeconP3b } from "../apps/desktop/shell/main/library/deconstruction/arcs/arc-pass";
import { segmentDeconArcs } from "../apps/desktop/shell/main/library/deconstruction/arcs/cut-arcs";
import { runDeconP3a } from "../apps/desktop/shell/main/library/deconstruction/chapter-labels/chapter-labels-pass";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { labelChapter } from "../tests/support/novel-analyst/craft";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3000;
const LIMIT_MS = 50;

const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({ novel, textThreads });
const { jobId, records } = desk;

// The labels are worked out from the text in the request, so that work is part of the time
// measured here.
desk.answer = ({ user }) => JSON.stringify(labelChapter(user));
record({
  name: "longest step while 3,000 chapters are labelled",
  took: await longestStep(() => runDeconP3a(jobId, desk.deps)),
  limitMs: LIMIT_MS,
});

const span = { chapterIndex: 0, charStart: 0, charEnd: 9, paraStart: 0, paraEnd: 1 };
const times = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item);
// Comes after the labelling run, so the arc pass below counts these labels and not the ones from
// the analyst.
records.transaction(() => {
  for (let chapterIndex = 0; chapterIndex < CHAPTERS; chapterIndex++) {
    // Hook types take turns: chapters 0 and 11 have the same one, and "other" steps in should the
    // list have no type at that place. Every 30th chapter from 7 on may start an arc, so there are
    // 100 candidates.
    desk.storeLabels(chapterIndex, {
      hooks: times(10, { type: DECON_HOOK_TYPES[chapterIndex % 11] ?? "other", span }),
      transitions: times(5, { type: "other", span }),
      emotionalBeats: times(10, { beat: "拉扯", span }),
      plotPhase: "积蓄",
      highlightSpans: times(5, span),
      expositionSpans: times(5, span),
      arcBoundary: chapterIndex % 30 === 7 ? { isCandidate: true, confidence: 0.8 } : null,
    });
    desk.storeFacts(chapterIndex, {
      synopsis: "他进了城。",
      entities: times(25, { name: "柳四", type: "person" as const, span }),
      events: times(15, { what: "柳四进了城，见到了师父", span, kernel: chapterIndex % 9 === 0 }),
      foreshadowPlanted: times(4, { hint: "钥匙压在碗底", span }),
      infoGap: times(6, { type: "悬疑未知" as const, span }),
    });
  }
});
const start = performance.now();
const longestOfStatistics = await longestStep(() => runDeconP3b(jobId, desk.newDeps()));
record({ name: "cut 5 million characters into arcs and count 3,000 chapters", took: performance.now() - start });
record({ name: "… its longest step", took: longestOfStatistics, limitMs: LIMIT_MS });

/**
 * No chapter belongs to a volume and the map is empty, so neither gives a hint where to cut. The
 * sizes have to decide.
 */
const chapters = Array.from({ length: CHAPTERS }, (_, index) => ({ index, volume: null, volumeTitle: null }));
/**
 * Sizes run from 1000 to 1699 and start over: chapter 699 has 1699 and chapter 700 has 1000 again.
 * There is one for each chapter, at the same place in the list.
 */
const sizes = chapters.map(({ index }) => 1000 + (index % 700));
await measure("cut one arc of 3,000 chapters", () => segmentDeconArcs(chapters, sizes, new Map()), {
  limitMs: LIMIT_MS,
  // Adding up the sizes once is the least that a cut by size must do.
  baseline: () => sizes.reduce((sum, size) => sum + size, 0),
});

desk.close();
