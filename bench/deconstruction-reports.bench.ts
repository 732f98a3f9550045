/*
 * Times three long reports on a deep job of 3,000 chapters: the reading of the book, the review of
 * chapters and the notes on scenes. Labels, facts and findings are written straight to the
 * records, and the arc pass then runs on them before a report is asked for. The reports share one
 * desk and run twice each, first with their work to do and then with it done. The model is
 * replaced by a fixed reply that comes a turn later.
 */
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { DECON_CRAFT_DIMENSION_IDS } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { runDeconP3b } from "../apps/desktop/shell/main/library/deconstruction/arcs/arc-pass";
import { runDeconP5BookReading } from "../apps/desktop/shell/main/library/deconstruction/reports/book-reading";
import { runDeconP5ChapterReview } from "../apps/desktop/shell/main/library/deconstruction/reports/chapter-review";
import { runDeconP5SceneAnnotation } from "../apps/desktop/shell/main/library/deconstruction/reports/scene-annotation";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, record } from "./measure";

const CHAPTERS = 3000;
const FINDING_PASSES = ["p4:qidaigan", "p4:qingxu", "p4:zaogeng", "p4:xinxicha", "p4:wenbi", "p4:shijian"];
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({
  novel,
  tier: "deep",
  dimensions: [...DECON_CRAFT_DIMENSION_IDS],
  textThreads,
});
const { jobId, records } = desk;

/**
 * Repeats one and the same object and makes no copies, so a change to one item would show in all
 * of them.
 */
const times = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item);
records.transaction(() => {
  for (let chapterIndex = 0; chapterIndex < CHAPTERS; chapterIndex++) {
    // Chapters lie end to end, 13 paragraphs and 1,700 characters apart: chapter 2 starts at
    // paragraph 26 and character 3400. The places thus differ by chapter and stay in order.
    const paraStart = chapterIndex * 13;
    const span = { chapterIndex, charStart: chapterIndex * 1700, charEnd: chapterIndex * 1700 + 200, paraStart };
    const place = { ...span, paraEnd: paraStart + 1 };
    // Every 36th chapter from chapter 7 on may start an arc: 7, 43, 79 and so on, 84 in all. The
    // beat turns upward in every third chapter, so the book is not one flat line.
    desk.storeLabels(chapterIndex, {
      hooks: times(5, { type: "other", span: place }),
      transitions: times(3, { type: "other", span: place }),
      emotionalBeats: times(6, { beat: chapterIndex % 3 === 0 ? "上行" : "拉扯", span: place }),
      plotPhase: "积蓄",
      highlightSpans: times(3, place),
      expositionSpans: times(2, place),
      arcBoundary: chapterIndex % 36 === 7 ? { isCandidate: true, confidence: 0.8 } : null,
    });
    desk.storeFacts(chapterIndex, {
      synopsis: "他进了城，把铜秤压在账本上，等掌柜的先开口，等到灯油烧干也没有等到。",
      entities: times(25, { name: "柳四", type: "person" as const, span: place }),
      events: times(12, { what: "柳四进了城，见到了师父", span: place, kernel: chapterIndex % 9 === 0 }),
      foreshadowPlanted: times(4, { hint: "钥匙压在碗底", span: place }),
      infoGap: times(6, { type: "悬疑未知" as const, span: place }),
    });
    const findings = times(4, {
      insight: "用小事埋下大事，读者没有留意",
      elaboration: "钥匙头一次露面是压咸菜的，第二次压在账本上，两回都没有人多看。".repeat(2),
      evidence: times(2, { paraRange: { start: paraStart, end: paraStart + 1 }, quote: "钥匙压在碗底" }),
      craftHint: null,
    });
    const product = { jobId, unit: `ch:${chapterIndex}`, updatedAt: "2031-01-01" };
    // Six passes store the same findings, so the reports have 18,000 products with 72,000 findings
    // to go through.
    for (const pass of FINDING_PASSES) {
      records.upsertDeconProduct({ ...product, pass, payload: { findings, synthesis: "先压后放" } });
    }
  }
});
// Has to wait for the labels and facts above, and has to be done before the reports start.
await runDeconP3b(jobId, desk.deps);

/**
 * Some 7,200 characters with 800 mentions of a chapter, so going through a reply is real work too.
 */
const reply = `# 报告\n\n${"第12章先压后放，第3000章才还。".repeat(400)}`;
// The reply arrives through setImmediate, so the event loop gets a turn before the report goes on,
// as with an answer from the network. A reply given at once would join the work before and after
// it into one long step.
desk.answer = () => nextTurn(reply);
for (const [name, run] of [
  ["read the whole book", runDeconP5BookReading],
  ["review 3,000 chapters", runDeconP5ChapterReview],
  ["annotate its scenes", runDeconP5SceneAnnotation],
] as const) {
  // The second round meets what the first one stored and shows what it costs to find everything
  // done. The rounds cannot change places.
  for (const round of ["", ", all done before"]) {
    const start = performance.now();
    const longest = await longestStep(async () => {
      const { status, message } = await run(jobId, desk.newDeps());
      // A report that failed would end early and look fast, so it stops the benchmark with its own
      // message.
      if (status !== "done") throw new Error(message);
    });
    record({ name: `${name}${round}`, took: performance.now() - start });
    record({ name: "… its longest step", took: longest, limitMs: 50 });
  }
}

desk.close();
