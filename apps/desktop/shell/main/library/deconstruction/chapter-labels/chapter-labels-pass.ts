/*
 * Labels a book chapter by chapter and stores the result of each before going on to the next. A
 * chapter is cut into segments, each segment is put to the model, and the replies are tied to the
 * text, merged and checked against the shared contract. Because finished chapters are stored as it
 * goes, a run that stops early can be repeated and skips what is done. One stats object is passed
 * down and filled along the way.
 */
import {
  buildChapterSegments,
  type DeconChapterLabels,
  type DeconDictionaryEntry,
  deconChapterLabelsSchema,
  type ParagraphRange,
} from "@tessary/shared-contracts";
import { anchorItems } from "../pass-frame/anchors";
import { askForLists } from "../pass-frame/ask-for-lists";
import { type Book, openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, openProductUnit } from "../pass-frame/run-unit";
import { buildDeconP3aUserPrompt, DECON_P3A_SYSTEM_PROMPT } from "./labels-prompt";
import { type LabelsReply, mergeDeconLabelsSegments, parseDeconLabelsSegmentResponse } from "./labels-reply";

const DECON_P3A_LABELS_MAX_TOKENS = 6144;
const DECON_P3A_MAX_ITEMS_PER_CHAPTER = 300;

const FORM: PassForm = {
  pass: "p3a",
  waitsForChapters: true,
  announcesUnits: true,
  unreadable: "无法锚定打标基面",
  blank: "不可打标",
  cutOff: { status: "capped", addition: "" },
};

const newStats = () => ({
  chapters: 0,
  /** Labelled before. */
  skipped: 0,
  labeled: 0,
  /** Items whose quotation does not stand where they say. */
  droppedNoAnchor: 0,
  droppedMalformed: 0,
  emptySegmentChapters: 0,
});
type Stats = ReturnType<typeof newStats>;

/** Marks in every chapter what keeps readers reading, so that it can be counted. */
export const runDeconP3a: PassRunner = (jobId, deps) => {
  const stats = newStats();
  // The stats are handed over before the work begins and changed in place, so a run that ends
  // early still reports what it had counted.
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const { book, job } = pass;
    const { chapters } = book.material;
    stats.chapters = chapters.length;

    let dictionary: readonly DeconDictionaryEntry[] | undefined;
    for (const { index, ...range } of chapters) {
      // No unit means that the chapter's labels are already stored, which is how a repeated run
      // avoids paying again.
      const unit = await openProductUnit(pass, String(index));
      if (!unit) {
        stats.skipped += 1;
        continue;
      }
      unit.requireModel();
      // Read at the first chapter that needs it and kept for the rest. The empty list matters:
      // with undefined, a book without a dictionary would be looked up again for each chapter.
      dictionary ??= deps.records.getDeconDictionary(job.materialRef, job.derivedHash)?.entries ?? [];
      const segments = buildChapterSegments(book.blocks, book.blocksOverlapping(range));
      // Has to come before the unit begins, so that a chapter with nothing to label leaves no pass
      // state behind.
      if (segments.length === 0) {
        stats.emptySegmentChapters += 1;
        const warning =
          "decon p3a: chapter has no labelable segments (marker-only or blank) - skipped without failing the pass";
        deps.log.warn({ jobId, chapterIndex: index }, warning);
        continue;
      }
      unit.begin();
      const { labels, dropped } = await labelChapter(book, unit, { index, segments, dictionary }, stats);
      // A refusal by the store ends the pass here; chapters stored earlier keep their labels.
      if (!unit.storeProduct(labels)) {
        const message = "标签落库被写侧门拒收（内部错误——payload 与契约漂移，请报告）";
        throw unit.failAnew(`${book.shortLabel(index)}${message}`);
      }
      stats.labeled += 1;
      if (dropped > 0) {
        const warning =
          "decon p3a: label items dropped for missing anchor (fabricated paraRange or quote) - no-anchor-no-keep discipline";
        deps.log.warn({ jobId, chapterIndex: index, dropped }, warning);
      }
    }
  });
};

interface ChapterToLabel {
  index: number;
  segments: readonly ParagraphRange[];
  dictionary: readonly DeconDictionaryEntry[];
}

/**
 * Asks one question per segment and gives back the merged labels with the number of items that
 * found no place in the text. Too many items, or a merged result outside the contract, fail the
 * unit.
 */
async function labelChapter(
  book: Book,
  unit: DeconUnit,
  { index, segments, dictionary }: ChapterToLabel,
  stats: Stats,
): Promise<{ labels: DeconChapterLabels; dropped: number }> {
  const label = book.shortLabel(index);
  // Applied twice: to the count within a reply, and below to the sum over the chapter. Three
  // replies of 150 pass the first check and fail the second with 450.
  const limit = DECON_P3A_MAX_ITEMS_PER_CHAPTER;
  const tooMany = (counted: string) =>
    `${label}${counted}超过上限 ${limit}——为避免静默截断已挂起（材料可能异常，请人工检查）`;

  const replies = await askForLists(unit, segments, {
    question: (segment) => ({
      slot: "extraction",
      system: DECON_P3A_SYSTEM_PROMPT,
      user: buildDeconP3aUserPrompt({ dictionary, book, segment }),
      maxTokens: DECON_P3A_LABELS_MAX_TOKENS,
      label: `p3a ${label}打标`,
    }),
    parse: parseDeconLabelsSegmentResponse,
    limit,
    unreadable: `${label}打标输出不可解析为 JSON 对象——整体拒收（不硬给标签）`,
    tooMany: (count) => tooMany(`打标条目数 ${count} `),
  });
  // Added before the sum is checked, so these counts stand even when the chapter then fails.
  for (const { reply } of replies) stats.droppedMalformed += reply.droppedMalformed;
  const itemCount = replies.reduce((sum, { reply }) => sum + reply.itemCount, 0);
  if (itemCount > limit) throw unit.failAnew(tooMany(`打标条目合并后共 ${itemCount} 条`));

  // Each reply is anchored against the segment it was asked about, before merging; afterwards it
  // could no longer be told which segment an item came from.
  const merged = mergeDeconLabelsSegments(
    replies.map(({ part: segment, reply }) => anchorLabels(reply.output, segment, book, index)),
  );
  // Items counted in the replies less items that survived anchoring: 5 well-formed ones of which 2
  // are kept give 3.
  const dropped = itemCount - countOf(merged);
  stats.droppedNoAnchor += dropped;
  const labels = deconChapterLabelsSchema.safeParse(merged).data;
  if (!labels) throw unit.failAnew(`${label}合并标签未过契约校验（内部错误——锚定映射与契约漂移，请报告）`);
  return { labels, dropped };
}

/**
 * Hooks, transitions and beats keep their kind beside the span, while highlights and expositions
 * are reduced to the bare span. The plot phase and arc boundary pass through unanchored, as they
 * cite no paragraph.
 */
function anchorLabels(
  output: LabelsReply["output"],
  segment: ParagraphRange,
  book: Book,
  chapterIndex: number,
): DeconChapterLabels {
  const spansOf = (items: LabelsReply["output"]["highlightSpans"]) =>
    anchorItems(items, segment, book, chapterIndex).map(({ span }) => span);
  return {
    ...output,
    hooks: anchorItems(output.hooks, segment, book, chapterIndex),
    transitions: anchorItems(output.transitions, segment, book, chapterIndex),
    emotionalBeats: anchorItems(output.emotionalBeats, segment, book, chapterIndex),
    highlightSpans: spansOf(output.highlightSpans),
    expositionSpans: spansOf(output.expositionSpans),
  };
}

/**
 * Covers the five lists alone, like the item count it is subtracted from; counting the plot phase
 * or arc boundary here would falsify the difference.
 */
const countOf = ({ hooks, transitions, emotionalBeats, highlightSpans, expositionSpans }: DeconChapterLabels): number =>
  [hooks, transitions, emotionalBeats, highlightSpans, expositionSpans].flat().length;
