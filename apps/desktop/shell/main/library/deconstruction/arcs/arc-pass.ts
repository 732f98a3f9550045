/*
 * Produces two products for a book, first its arcs and then its statistics, which are counted over
 * those same arcs. `runDeconP3b` opens the pass, gathers character counts, labels and facts once,
 * and gives them to both steps. Each step opens a unit, and does its work only if it gets one;
 * otherwise the stored product stands. New results go through `storeChecked`, which ends the unit
 * with a failure if they do not fit their schema or are not accepted.
 */
import {
  type DeconArc,
  type DeconArcsPayload,
  type DeconFacts,
  deconArcsPayloadSchema,
  deconStatsPayloadSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import { mapInTurns } from "../../../ground/in-turns";
import { type LabelsByChapter, readDeconChapterLabels } from "../chapter-labels/read-labels";
import { chapterCharCounts } from "../pass-frame/chapter-char-counts";
import { type Book, type OpenedPass, openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, hashDeconProductOutput, openProductUnit, openUnit } from "../pass-frame/run-unit";
import { bookStatisticsJob } from "../statistics/book-statistics";
import { chapterFigures } from "../statistics/chapter-figures";
import { type ChapterInVolume, segmentDeconArcs } from "./cut-arcs";

const FORM: PassForm = {
  pass: "p3b",
  waitsForChapters: true,
  announcesUnits: true,
  unreadable: "无法计算章字数与 style_stats",
  blank: "不可统计",
};

/**
 * `chapterChars` goes by position in the book's list of chapters, `labels` and `facts` by chapter
 * index. The two maps may lack chapters.
 */
interface BookInFigures {
  chapterChars: readonly number[];
  labels: LabelsByChapter;
  facts: ReadonlyMap<number, DeconFacts>;
}

/** Cuts the book into arcs and counts what the passes before have found. Asks no model. */
export const runDeconP3b: PassRunner = (jobId, deps) => {
  // Filled in while the pass runs. `resultOf` holds the same object, so a run that stops early
  // still reports the counts reached by then.
  const stats = {
    chapters: 0,
    arcs: 0,
    arcSource: "single" as DeconArcsPayload["audit"]["source"],
    labelRows: 0,
    factsRows: 0,
  };
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const { book, job } = pass;
    const { chapters } = book.material;
    stats.chapters = chapters.length;

    const labels = await readDeconChapterLabels(deps.records, jobId);
    const factRows = await deps.readChapterFacts(job.materialRef, job.derivedHash);
    stats.labelRows = labels.size;
    stats.factsRows = factRows.length;
    const figures: BookInFigures = {
      chapterChars: chapterCharCounts(book.blocks, chapters),
      labels,
      facts: new Map(factRows.map(({ chapterIndex, facts }) => [chapterIndex, facts])),
    };

    const { arcs, audit } = await settleArcs(pass, figures);
    // Set before the statistics begin, so that a pause between the two steps does not lose the
    // number of arcs.
    stats.arcs = arcs.length;
    stats.arcSource = audit.source;
    await settleStatistics(pass, figures, arcs);
  });
};

/** Arcs that hold keep their numbers, by which findings speak of them, even when labels have changed since. */
async function settleArcs(pass: OpenedPass, { chapterChars, labels }: BookInFigures): Promise<DeconArcsPayload> {
  const { jobId, book, deps } = pass;
  const readStored = () => deps.records.getDeconProduct(jobId, FORM.pass, "arcs")?.payload;
  // A hash is given only for a stored payload that fits the schema; one that is absent or
  // malformed yields undefined.
  const unit = await openUnit(pass, "arcs", () => {
    const payload = readStored();
    return deconArcsPayloadSchema.safeParse(payload).success ? hashDeconProductOutput(payload) : undefined;
  });
  if (!unit) return deconArcsPayloadSchema.parse(readStored());
  unit.begin();
  const arcs = segmentDeconArcs(chaptersInVolumes(book), chapterChars, labels);
  return storeChecked(unit, deconArcsPayloadSchema, arcs, { product: "弧切分", work: "切分" });
}

/**
 * A chapter without a heading entry, or whose heading names no volume, gets null for both fields.
 */
const chaptersInVolumes = ({ material, headings }: Book): ChapterInVolume[] =>
  material.chapters.map(({ index }) => {
    const { volume = null, volumeTitle = null } = headings.get(index) ?? {};
    return { index, volume, volumeTitle };
  });

async function settleStatistics(
  pass: OpenedPass,
  { chapterChars, labels, facts }: BookInFigures,
  arcs: readonly DeconArc[],
): Promise<void> {
  const { book, deps } = pass;
  const unit = await openProductUnit(pass, "stats");
  if (!unit) return;
  unit.begin();
  // `at` is the position, for the character counts; `index` is the chapter's own number, for
  // labels and facts. A chapter without a count enters with 0, one without labels or facts with
  // undefined.
  const chapters = await mapInTurns(book.material.chapters.entries(), ([at, { index }]) =>
    chapterFigures(index, chapterChars[at] ?? 0, labels.get(index), facts.get(index)),
  );
  const input = { chapters, arcs, text: book.shared };
  const statistics = await deps.textThreads.run(bookStatisticsJob, input);
  storeChecked(unit, deconStatsPayloadSchema, statistics, { product: "统计族", work: "统计" });
}

/**
 * What is stored and returned is the payload as the schema gives it back, not `found` itself. Both
 * failures are thrown, so a caller that gets a value knows it has been stored.
 */
function storeChecked<Payload>(
  unit: DeconUnit,
  schema: z.ZodType<Payload>,
  found: Payload,
  { product, work }: { product: string; work: string },
): Payload {
  const payload = schema.safeParse(found).data;
  if (!payload) throw unit.fail(`${product}产物未过契约校验（内部错误——${work}实现与契约漂移，请报告）`);
  if (!unit.storeProduct(payload)) {
    throw unit.fail(`${product}落库被写侧门拒收（内部错误——payload 与契约漂移，请报告）`);
  }
  return payload;
}
