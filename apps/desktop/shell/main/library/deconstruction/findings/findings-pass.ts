/*
 * Asks the model about the craft of a novel, one dimension at a time, and stores the checked
 * findings of each chapter or arc as a product. A run first checks the dimensions, opens the book
 * once and then goes through the units in turn. Each unit is opened, given its questions, asked,
 * verified and stored; a unit answered before is skipped. Earlier results and the statistics are
 * shared by all dimensions of a run. A failure ends the pass, but units already stored are kept
 * for the next run.
 */
import {
  DECON_P4_GRANULARITY,
  type DeconFindings,
  type DeconP4Granularity,
  deconFindingsSchema,
} from "@tessary/shared-contracts";
import { craftDimensionsOf } from "../jobs/dimension-choice";
import { askForLists } from "../pass-frame/ask-for-lists";
import { enterPass, failPass, type OpenedPass, openBook, type PassForm } from "../pass-frame/open-pass";
import type { PassDeps } from "../pass-frame/pass-deps";
import { type PassResult, PassStopped, resultOf } from "../pass-frame/pass-result";
import { checkPassBoundary, type DeconUnit, openProductUnit } from "../pass-frame/run-unit";
import { failDeconUnit } from "../pass-frame/unit-states";
import { buildDeconP4SystemPrompt } from "../questionnaires/analyst-prompt";
import { buildDeconP4ArcPrompts } from "./arc-prompt";
import { buildDeconP4ChapterUserPrompt, deconP4ChapterUnits } from "./chapter-prompt";
import { type EarlierResults, earlierResults } from "./earlier-results";
import { type FindingsQuestion, parseDeconFindingsResponse, verifyDeconFindings } from "./findings-reply";

const DECON_P4_FINDINGS_MAX_TOKENS = 8192;
/**
 * Holds for each reply and again for the sum of all replies about one arc.
 */
const DECON_P4_MAX_FINDINGS_PER_UNIT = 40;

/**
 * The plain name stands for failures before a dimension is entered. After that each dimension has
 * a copy with its own name, such as p4:qingxu.
 */
const FORM: PassForm = {
  pass: "p4",
  waitsForChapters: true,
  announcesUnits: true,
  unreadable: "无法锚定手艺层基面",
  blank: "不可分析",
  cutOff: { status: "failed", addition: "——已挂起（不落半程产物）" },
};

/**
 * Made anew for each run and changed along the way, so a pass that fails midway still reports what
 * it had done.
 */
const newStats = () => ({
  dimensions: 0,
  /** All that were looked at, finished and empty ones too. */
  units: 0,
  /** Answered before. */
  skipped: 0,
  analyzed: 0,
  /** Findings without a quotation that stands where they say. */
  droppedNoAnchorFindings: 0,
  droppedEvidence: 0,
  droppedMalformed: 0,
  /** Questions about arcs. */
  arcGroups: 0,
  /** Chapters without paragraphs. */
  emptyUnits: 0,
  /** Arcs of which no passage can be shown. */
  emptyArcUnits: 0,
});
type Stats = ReturnType<typeof newStats>;

interface Run {
  pass: OpenedPass;
  dimensionId: string;
  earlier: EarlierResults;
  stats: Stats;
}

interface UnitToStudy {
  /**
   * A chapter is named like ch:3 and an arc like arc:3. Products are found again by this name, so
   * changing its form would make finished units look new.
   */
  unit: string;
  /** Undefined when there is nothing to ask about. */
  buildQuestions(): Promise<readonly FindingsQuestion[] | undefined>;
}

/** Asks how the craft of one dimension works in each chapter and arc. Without a dimension it asks for all of the job. */
export const runDeconP4Craft = (jobId: string, deps: PassDeps, dimensionId?: string): Promise<PassResult<Stats>> => {
  const stats = newStats();
  return resultOf(stats, async () => {
    const entered = enterPass(jobId, deps, FORM);
    const dimensions = dimensionId === undefined ? craftDimensionsOf(entered.job.dimensions) : [dimensionId];
    // All dimensions are checked before the first is studied, so an unknown one stops the pass
    // before a question is paid for. `Object.hasOwn` keeps inherited names such as `constructor`
    // from passing as registered.
    const unknown = dimensions.find((dimension) => !Object.hasOwn(DECON_P4_GRANULARITY, dimension));
    if (unknown !== undefined) {
      throw failPass(entered, `维度 ${unknown} 不在手艺粒度登记（DECON_P4_GRANULARITY）——job 维度子集与目录漂移`);
    }
    // Comes before the book is opened, so a job without craft dimensions is done even if its book
    // could not be read.
    if (dimensions.length === 0) return;
    const opened = { ...entered, book: await openBook(entered) };
    // Made once for all dimensions. Facts and labels are kept after their first reading, so
    // further dimensions do not read them again.
    const earlier = earlierResults(opened);
    stats.dimensions = dimensions.length;
    for (const dimension of dimensions) {
      const pass = { ...opened, form: { ...FORM, pass: `p4:${dimension}` } };
      const run = { pass, dimensionId: dimension, earlier, stats };
      // One after the other, in the order the table gives. Running them side by side would mix
      // their changes to the shared statistics and the order of the progress events.
      for (const granularity of DECON_P4_GRANULARITY[dimension] ?? []) await studyAll(run, granularity);
    }
  });
};

async function studyAll(run: Run, granularity: DeconP4Granularity): Promise<void> {
  const { pass, dimensionId, stats } = run;
  const system = buildDeconP4SystemPrompt({ dimensionId, granularity });
  // The list of units is made when its granularity has its turn. If chapters come first, absent
  // arcs are noticed only after the chapters have been stored.
  for (const { unit: name, buildQuestions } of granularity === "chapter" ? chaptersToStudy(run) : arcsToStudy(run)) {
    const unit = await openProductUnit(pass, name);
    // Counted before the check for earlier answers, so `units` is more than `analyzed` when units
    // were skipped or empty.
    stats.units += 1;
    if (!unit) {
      stats.skipped += 1;
      continue;
    }
    unit.requireModel();
    const questions = await buildQuestions();
    // Undefined and an empty list differ. Undefined leaves the unit without state or product, so
    // it is looked at again in the next run. An empty list goes on and stores an empty record.
    if (!questions) continue;
    unit.begin();
    const findings = await askForFindings(unit, { pass, system, questions, stats });
    if (!unit.storeProduct(findings)) {
      const message = "findings 落库被写侧门拒收（内部错误——payload 与契约漂移，请报告）";
      throw unit.failAnew(`${pass.form.pass} ${name} ${message}`);
    }
    stats.analyzed += 1;
  }
}

function chaptersToStudy({ pass, dimensionId, earlier, stats }: Run): UnitToStudy[] {
  const { jobId, book, deps } = pass;
  const { chapters } = book.material;
  const read = new Set(deconP4ChapterUnits(dimensionId, chapters.length));
  return chapters
    .filter(({ index }) => read.has(index))
    .map((chapter) => ({
      unit: `ch:${chapter.index}`,
      async buildQuestions() {
        const { index } = chapter;
        const shown = { chapterIndex: index, ...book.blocksOverlapping(chapter) };
        // The range excludes its end, so equal ends mean that no paragraph overlaps the chapter.
        if (shown.paraStart === shown.paraEnd) {
          stats.emptyUnits += 1;
          const warning =
            "decon p4: chapter has no analyzable blocks (marker-only or blank) - skipped without failing the pass";
          deps.log.warn({ jobId, dimension: dimensionId, chapterIndex: index }, warning);
          return undefined;
        }
        // By chapter index. Either may be undefined, and the prompt then leaves out that section.
        const [facts, labels] = [(await earlier.facts()).get(index), (await earlier.labels()).get(index)];
        return [buildDeconP4ChapterUserPrompt({ book, shown, facts, labels })];
      },
    }));
}

function arcsToStudy({ pass, dimensionId, earlier, stats }: Run): UnitToStudy[] {
  const { jobId, form, book, deps } = pass;
  checkPassBoundary(pass);
  const arcs = earlier.arcs();
  if (!arcs) {
    const message = "p3b 弧切分产物缺失（或形状坏）——弧级问题单无通读单元，请先跑完 p3b";
    // Recorded under arc:0 because no real arc is known. The error thrown next ends the pass with
    // the same message.
    failDeconUnit(deps, { jobId, pass: form.pass, unit: "arc:0" }, message);
    throw new PassStopped({ status: "failed", message });
  }
  return arcs.map((arc) => ({
    unit: `arc:${arc.index}`,
    async buildQuestions() {
      const [facts, nameSpans] = [await earlier.facts(), await earlier.nameSpans()];
      const arcStat = earlier.arcStatistics().get(arc.index);
      const questions = await buildDeconP4ArcPrompts({ dimensionId, arc, arcStat, facts, nameSpans, book });
      // Counted before the check below, so questions that are then not asked are included.
      stats.arcGroups += questions.length;
      // One group with a window is enough for all groups to be asked. No questions at all, as for
      // an arc without chapters, also passes here and leads to an empty record.
      if (questions.length === 0 || questions.some(({ windows }) => windows.length > 0)) return questions;
      stats.emptyArcUnits += 1;
      const warning =
        "decon p4: arc has no anchorable windows (no facts/sample blocks) - skipped without failing the pass";
      deps.log.warn({ jobId, pass: form.pass, unit: `arc:${arc.index}` }, warning);
      return undefined;
    },
  }));
}

interface QuestionsOfUnit extends Pick<Run, "pass" | "stats"> {
  system: string;
  questions: readonly FindingsQuestion[];
}

async function askForFindings(
  unit: DeconUnit,
  { pass, system, questions, stats }: QuestionsOfUnit,
): Promise<DeconFindings> {
  const { jobId, form, book, deps } = pass;
  const subject = `${form.pass} ${unit.name}`;
  const limit = DECON_P4_MAX_FINDINGS_PER_UNIT;
  // The limit is given along so that each reply is held to it. The sum over several groups is
  // checked further down.
  const replies = await askForLists(unit, questions, {
    question: ({ prompt: user }) => ({
      slot: "review-judge",
      system,
      user,
      maxTokens: DECON_P4_FINDINGS_MAX_TOKENS,
      label: `${subject} 问题单`,
    }),
    parse: parseDeconFindingsResponse,
    limit,
    unreadable: `${subject} 问题单输出不可解析为 JSON 对象——整体拒收（不硬给 findings）`,
    tooMany: (count) =>
      `${subject} findings 条数 ${count} 超过上限 ${limit}——为避免静默截断已挂起（材料或输出契约异常，请人工检查）`,
  });
  for (const { reply } of replies) stats.droppedMalformed += reply.droppedMalformed;
  const itemCount = replies.reduce((sum, { reply }) => sum + reply.itemCount, 0);
  // Groups can each keep to the limit and still exceed it together: three with 25 findings make
  // 75. The unit fails rather than losing some of them unnoticed.
  if (itemCount > limit) {
    throw unit.failAnew(`${subject} 分组 findings 合计 ${itemCount} 条超过上限 ${limit}——为避免静默截断已挂起`);
  }

  // Each reply is checked against the windows of its own question, not of the whole arc. A
  // quotation from another group's chapters is dropped even if it stands in the book.
  const verified = replies.map(({ part, reply }) => verifyDeconFindings(reply.output, part.windows, book));
  const dropped = verified.reduce((sum, { droppedFindings }) => sum + droppedFindings, 0);
  const droppedEvidence = verified.reduce((sum, reply) => sum + reply.droppedEvidence, 0);
  stats.droppedNoAnchorFindings += dropped;
  stats.droppedEvidence += droppedEvidence;
  // Evidence dropped from a finding that is kept shows up in the statistics alone. The warning
  // needs at least one finding lost.
  if (dropped > 0) {
    const warning =
      "decon p4: findings dropped for missing anchor (fabricated paraRange or quote) - no-anchor-no-keep discipline";
    deps.log.warn({ jobId, pass: form.pass, unit: unit.name, dropped, droppedEvidence }, warning);
  }
  // Empty syntheses are left out before joining, so they leave no stray blank lines. Without
  // replies both fields are empty, which is still a valid record.
  const record = deconFindingsSchema.safeParse({
    findings: verified.flatMap(({ findings }) => findings),
    synthesis: replies.flatMap(({ reply }) => reply.output.synthesis || []).join("\n\n"),
  }).data;
  if (!record) throw unit.failAnew(`${subject} findings 未过契约校验（内部错误——核验与契约漂移，请报告）`);
  return record;
}
