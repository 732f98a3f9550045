/*
 * Goes through the chapters of a book one at a time and stores a review for each that has
 * something to speak of. What earlier passes stored (facts, labels and craft findings) is
 * gathered, laid out as one prompt, sent to the model, and the answer is kept as the report of the
 * unit "ch:" plus the chapter index. Each review is stored before the next chapter begins, so a
 * run that ends halfway leaves the finished ones in place.
 */
import { type DeconChapterLabels, type DeconFacts, deconFindingsSchema } from "@tessary/shared-contracts";
import { craftPassesOf } from "../findings/craft-passes";
import { earlierResults } from "../findings/earlier-results";
import type { DeconRecords } from "../records/deconstruction-records";
import {
  type FindingsOfPass,
  renderDeconFactsForPrompt,
  renderDeconFindingsForPrompt,
  renderDeconLabelsForPrompt,
} from "./chapter-text";
import { askForReport, openReportUnit, reportPass, storeReport } from "./report-frame";
import { DECON_P5_CHAPTER_SYSTEM_PROMPT } from "./report-prompts";

const DECON_P5_CHAPTER_REVIEW_MAX_TOKENS = 4096;

/** Tells the author of each chapter what it does and what is well made in it. */
export const runDeconP5ChapterReview = reportPass({ kind: "chapter_review", tiers: ["fine", "deep"] }, async (run) => {
  const { pass, stats } = run;
  const { jobId, book, deps } = pass;
  const earlier = earlierResults(pass);
  // Lists the craft passes once for the job; after that each chapter costs only a lookup per pass.
  const findingsOf = loadDeconChapterFindingsByUnit(deps.records, jobId);
  for (const { index } of book.material.chapters) {
    const unit = await openReportUnit(run, `ch:${index}`);
    if (!unit) continue;
    // Asked for only once a unit is open, so a run in which every review already stands does not
    // ask for facts or labels.
    const facts = (await earlier.facts()).get(index);
    const labels = (await earlier.labels()).get(index);
    const findings = findingsOf(unit.name);
    // One source is enough, since the prompt puts a placeholder where another is missing. Only a
    // chapter that lacks all three is skipped, and the pass goes on.
    if (!facts && !labels && findings.length === 0) {
      stats.skippedNoInput += 1;
      const warning =
        "decon p5: chapter review skipped for zero input (no facts/labels/findings) - not failing the pass";
      deps.log.warn({ jobId, chapterIndex: index }, warning);
      continue;
    }
    // Comes after the skip, so a chapter without input makes no demand for a model.
    unit.requireModel();
    unit.begin();
    const chapterLabel = book.fullLabel(index);
    const label = `章评（${chapterLabel}）`;
    // Throws when no usable text comes back, which leaves the loop and the chapters after this one
    // unwritten.
    const contentMd = await askForReport(unit, {
      system: DECON_P5_CHAPTER_SYSTEM_PROMPT,
      user: buildDeconChapterReviewUserPrompt({ name: book.material.name, chapterLabel, facts, labels, findings }),
      maxTokens: DECON_P5_CHAPTER_REVIEW_MAX_TOKENS,
      label,
    });
    storeReport(run, unit, { contentMd, anchors: [], label });
  }
});

/** By unit, such as "ch:12": what the craft dimensions of a job have found there, in the order of their passes. */
export function loadDeconChapterFindingsByUnit(
  records: Pick<DeconRecords, "listDeconProductPasses" | "getDeconProduct">,
  jobId: string,
): (unit: string) => FindingsOfPass[] {
  const passes = craftPassesOf(records, jobId);
  return (unit) =>
    passes.flatMap((pass) => {
      // A missing product and one that does not fit the schema both give undefined, and the pass
      // is left out. One that fits is kept even when its list of findings is empty, and then still
      // counts as input for the review.
      const findings = deconFindingsSchema.safeParse(records.getDeconProduct(jobId, pass, unit)?.payload).data;
      return findings ? [{ pass, findings }] : [];
    });
}

export interface ChapterToReview {
  /** Of the book. */
  name: string;
  chapterLabel: string;
  facts: DeconFacts | undefined;
  labels: DeconChapterLabels | undefined;
  findings: readonly FindingsOfPass[];
}

/**
 * The four blocks are there whatever is missing, in a fixed order and parted by a blank line.
 */
export function buildDeconChapterReviewUserPrompt(chapter: ChapterToReview): string {
  const { name, chapterLabel, facts, labels, findings } = chapter;
  return [
    `【材料信息】\n书名：${name}\n本章：${chapterLabel}`,
    `【本章概要和事实】\n${facts ? renderDeconFactsForPrompt(facts) : "（本章无事实提取记录。）"}`,
    `【本章标注（前面的步骤打好的，照用，不重做）】\n${renderDeconLabelsForPrompt(labels)}`,
    `【各维度的手艺发现（证据里的「」是原文）】\n${renderDeconFindingsForPrompt(findings)}`,
  ].join("\n\n");
}
