/*
 * Asks the model for one reading of the whole book and stores it as a report. The pass opens its
 * unit, gathers synopses, arcs and statistics, renders them to blocks, asks, checks the chapter
 * references in the answer and stores the result. A prompt within the limit takes one question; a
 * longer one is split by arcs into groups, each giving a draft, and a last question joins the
 * drafts. Arcs and statistics come from the products of `p3b`, and a missing or malformed one
 * makes the prompt plainer instead of stopping the run.
 */
import {
  type DeconArc,
  type DeconStatsPayload,
  deconArcsPayloadSchema,
  deconStatsPayloadSchema,
} from "@tessary/shared-contracts";
import { splitDeconArcGroups } from "../pass-frame/arc-groups";
import type { OpenedPass } from "../pass-frame/open-pass";
import type { DeconUnit } from "../pass-frame/run-unit";
import {
  type BookBlocks,
  bookBlocks,
  buildDeconBookGroupUserPrompt,
  buildDeconBookReadingUserPrompt,
  buildDeconBookSynthesisUserPrompt,
} from "./book-prompts";
import { checkChapterReferences } from "./chapter-reference-check";
import { askForReport, openReportUnit, reportPass, storeReport } from "./report-frame";
import { DECON_P5_BOOK_GROUP_SYSTEM_PROMPT, DECON_P5_BOOK_SYSTEM_PROMPT } from "./report-prompts";

const DECON_P5_BOOK_READING_MAX_TOKENS = 16_384;
/**
 * Held against `length` of the user prompt, which counts UTF-16 units; the system prompt is not
 * included.
 */
const DECON_P5_BOOK_INPUT_CHAR_LIMIT = 150_000;
const LABEL = "书级读法";

/** Tells the author how the whole book is built. */
export const runDeconP5BookReading = reportPass({ kind: "book_reading", isOneUnit: true }, async (run) => {
  const { pass } = run;
  const { job, book, deps } = pass;
  const unit = await openReportUnit(run, "all");
  // Without a unit the run ends here, before facts are read or a question is asked.
  if (!unit) return;
  unit.requireModel();
  const facts = await deps.readChapterFacts(job.materialRef, job.derivedHash);
  const blocks = bookBlocks(book, {
    synopses: new Map(facts.map((row) => [row.chapterIndex, row.facts.synopsis])),
    arcs: loadDeconArcs(pass),
    statistics: loadDeconStats(pass),
  });
  unit.begin();
  const text = await askAboutBook(unit, blocks);
  // Checked before storing, so that the remarks become part of the stored text.
  storeReport(run, unit, { ...checkChapterReferences(text, book.material.chapters, book.headings), label: LABEL });
});

async function askAboutBook(unit: DeconUnit, blocks: BookBlocks): Promise<string> {
  const ask = (system: string, user: string, label: string): Promise<string> =>
    askForReport(unit, { system, user, maxTokens: DECON_P5_BOOK_READING_MAX_TOKENS, label });

  const whole = buildDeconBookReadingUserPrompt(blocks);
  const limit = DECON_P5_BOOK_INPUT_CHAR_LIMIT;
  if (whole.length <= limit) return ask(DECON_P5_BOOK_SYSTEM_PROMPT, whole, LABEL);

  const sizes = blocks.arcs.map((arc) => arc.length);
  const groups = splitDeconArcGroups(sizes, limit);
  // No arcs, no groups. Failing here comes before the first question, so nothing has been spent.
  if (groups.length === 0) {
    const remark = "且无弧级概要可分组（零 facts/零弧）——已诚实挂起（不静默截断）";
    throw unit.fail(`${LABEL}输入装配超限（${whole.length} 字符 > 上限 ${limit}）${remark}`);
  }
  const drafts: string[] = [];
  // One after another, so that draft n belongs to group n. A question that throws ends the loop
  // and leaves later groups unasked.
  for (const [at, positions] of groups.entries()) {
    const group = { number: at + 1, count: groups.length };
    // Groups hold positions in `blocks.arcs`, not arc indexes: [1, 2] takes the second and third
    // blocks.
    const arcs = positions.flatMap((position) => blocks.arcs[position] ?? []);
    const user = buildDeconBookGroupUserPrompt({ ...blocks, arcs }, group);
    const label = `${LABEL}分组草稿（第 ${group.number}/${group.count} 组）`;
    drafts.push(await ask(DECON_P5_BOOK_GROUP_SYSTEM_PROMPT, user, label));
  }
  const user = buildDeconBookSynthesisUserPrompt(blocks, drafts);
  return ask(DECON_P5_BOOK_SYSTEM_PROMPT, user, `${LABEL}汇总合成`);
}

/** A book that was not cut into arcs is read as one. */
function loadDeconArcs({ jobId, book, deps }: OpenedPass): readonly DeconArc[] {
  const product = deps.records.getDeconProduct(jobId, "p3b", "arcs");
  // A missing product fails to parse just like a malformed one, but only the malformed one is
  // logged. A valid payload with an empty list is returned as it is, without the single arc.
  const payload = deconArcsPayloadSchema.safeParse(product?.payload).data;
  if (payload) return payload.arcs;
  if (product) {
    deps.log.warn({ jobId }, "decon p5: p3b arcs product malformed - falling back to single pseudo arc");
  }
  const { chapters } = book.material;
  // From the first chapter's index to the last one's, so four chapters give 0 to 3. Without
  // chapters both are 0.
  const [fromChapter = 0, toChapter = 0] = [chapters[0]?.index, chapters.at(-1)?.index];
  const size = { chapterCount: chapters.length, charCount: 0 };
  return [{ index: 0, title: null, fromChapter, toChapter, ...size, origin: "single" }];
}

function loadDeconStats({ jobId, deps }: OpenedPass): DeconStatsPayload | undefined {
  const product = deps.records.getDeconProduct(jobId, "p3b", "stats");
  const payload = deconStatsPayloadSchema.safeParse(product?.payload).data;
  if (product && !payload) {
    deps.log.warn({ jobId }, "decon p5: p3b stats product malformed - omitting stats block");
  }
  return payload;
}
