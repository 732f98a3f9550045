/*
 * Times two passes over a book of 3,000 chapters: the portrait of its style, and the turning of
 * 1,000 findings into craft cards beside 2,000 stored ones. Vectors, cards, highlights,
 * statistics, arcs and findings are laid out beforehand in two transactions, so neither pass waits
 * for earlier ones. Each pass runs once, through a helper that takes the total time and the
 * longest step from the same run.
 */
import { join } from "node:path";
import type { DeconFindings, DeconSpan } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { insertCraftVector } from "../apps/desktop/shell/main/library/craft/craft-entries";
import { runDeconP6 } from "../apps/desktop/shell/main/library/deconstruction/craft-cards/card-pass";
import { openPass } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/open-pass";
import type { PassRunner } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/pass-deps";
import { runDeconP4Style } from "../apps/desktop/shell/main/library/deconstruction/style/style-pass";
import { teachingOf, vectorFor } from "../tests/support/craft-library";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { answerAboutNovel } from "../tests/support/novel-analyst";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, record } from "./measure";

const CHAPTERS = 3000;
const ARCS = 83;
const STORED_CARDS = 2000;
const FINDINGS = 1000;

const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const desk = await openDeconstructionDesk({ novel, tier: "fine", dimensions: ["fubi", "style"], textThreads });
const { jobId, records, library, materialId } = desk;
const { book } = await openPass(jobId, desk.deps, { pass: "p4", unreadable: "" });
const updatedAt = "2031-01-01";

// The stored passages and cards below carry the same model name, as vectors of different models
// cannot be compared.
library.provider.model = "embed-1";
// The novel itself is found by its meaning too, in the same table as the cards.
const passages = library.database.getDb().prepare<[], string>("SELECT craft_id FROM tessary_craft_entry").pluck().all();
// One transaction, so no passage is left with the model's name but without its vector.
records.transaction(() => {
  const db = library.database.getDb();
  db.exec("UPDATE tessary_craft_entry SET model = 'embed-1'");
  for (const [at, craftId] of passages.entries()) {
    // Made from the place in the list and not from the passage's text, which is never read here.
    const vector = vectorFor(`${at}`);
    insertCraftVector(db, {
      vectorId: craftId,
      craftId,
      craftType: "prose",
      sourceKind: "material",
      kind: "chunk",
      vector,
    });
  }
});
records.transaction(() => {
  for (let at = 0; at < STORED_CARDS; at++) {
    const condensed = `第${at}种写法`;
    const card = library.addCard(condensed, {
      teachings: [0, 1, 2].map((no) => teachingOf(`${at} ${no}`, materialId)),
    });
    // addCard supplies a complete card but is given no vector here. So the row is taken out and
    // put in again together with one, under the same card.
    library.cards.deleteCraftCardRow(card.cardId);
    library.cards.insertCraftCardRowSync(card, { vector: vectorFor(`${at * 7919}`), modelId: "embed-1" });
  }
  for (const { index, charStart, charEnd } of book.material.chapters) {
    const span: DeconSpan = {
      chapterIndex: index,
      charStart,
      charEnd,
      ...book.blocksOverlapping({ charStart, charEnd }),
    };
    // The whole chapter counts as a highlight, twice over, which makes 6,000 in the book.
    desk.storeLabels(index, { highlightSpans: [span, span] });
  }
  // Shared by all the measures of length; apart from these zeros, only the number of chapters and
  // the share of dialogue carry a value.
  const none = { count: 0, min: 0, avg: 0, max: 0, sigma: 0 };
  const styleStats = { sentenceChars: none, paragraphChars: none, dialogueLineRatio: 0.3 };
  const counts = { chapterCount: CHAPTERS, charCount: 0, highlightCount: 0, foreshadowPlantedCount: 0 };
  const lengths = {
    chapterChars: none,
    highlightChars: none,
    highlightIntervalChapters: none,
    expositionChars: none,
    hookToKernelChapterSpan: none,
  };
  const byType = { hooksByType: {}, transitionsByType: {}, emotionalBeatsByType: {}, infoGapByType: {} };
  const statistics = { book: { ...counts, ...lengths, ...byType, foreshadowDensityPer10k: 0 }, arcs: [], styleStats };
  records.upsertDeconProduct({ jobId, pass: "p3b", unit: "stats", payload: statistics, updatedAt });
  // Rounding down spreads 3,000 chapters over 83 arcs: arc 0 has 0 to 35, arc 1 has 36 to 71, the
  // last 2,963 to 2,999. An arc ends one chapter before the next begins, so there is neither gap
  // nor overlap.
  const firstOfArc = (index: number) => Math.floor((index * CHAPTERS) / ARCS);
  desk.storeArcs(Array.from({ length: ARCS }, (_, index) => [firstOfArc(index), firstOfArc(index + 1) - 1]));

  // Spreads the findings evenly over the book. Rounding down keeps the last one, 999 steps from
  // the start, within the blocks.
  const step = Math.floor(book.blocks.length / FINDINGS);
  for (let at = 0; at < FINDINGS; at++) {
    const start = at * step;
    const { start: from = 0, end = 0 } = book.blocks[start] ?? {};
    // The quote is cut from the derived text by the block's own bounds, so it agrees with the
    // paragraph it names to the letter.
    const findings: DeconFindings["findings"] = [
      {
        insight: `第${at}处伏笔`,
        elaboration: "读者没有留意。",
        evidence: [{ paraRange: { start, end: start + 1 }, quote: book.derived.slice(from, end) }],
        craftHint: { termHint: "道具" },
      },
    ];
    // One product for each finding, under a unit of its own, so that none replaces another. The
    // pass name ends in fubi, one of the two dimensions the desk was opened with.
    records.upsertDeconProduct({
      jobId,
      pass: "p4:fubi",
      unit: `ch:${at}`,
      payload: { findings, synthesis: "" },
      updatedAt,
    });
  }
});
desk.answer = (question) => answerAboutNovel(question);

/**
 * Takes both figures from a single run, because a second would meet the results of the first. The
 * total is read around longestStep, so it includes what that does itself.
 */
const measurePass = async (name: string, pass: PassRunner) => {
  const start = performance.now();
  const longest = await longestStep(async () => {
    const { status, message } = await pass(jobId, desk.deps);
    // Ends the bench before anything is recorded, so a pass that broke off early cannot show up as
    // a fast one.
    if (status !== "done") throw new Error(`The pass ended as ${status}: ${message}`);
  });
  record({ name, took: performance.now() - start });
  record({ name: "… its longest step", took: longest, limitMs: 50 });
};
await measurePass("portrait of the style of 3,000 chapters", runDeconP4Style);
// Needs the findings and cards laid out above; the style pass before it has its own statistics and
// arcs.
await measurePass("1,000 findings become craft cards beside 2,000", runDeconP6);
desk.close();
