import type { DeconReportKind, DeconReportRow, DeconSpan, DeconTier } from "@tessary/shared-contracts";
import { contentHashOf } from "../../../ground/content-hash";
import { askTwice } from "../pass-frame/ask-twice";
import type { DeconQuestion } from "../pass-frame/budgeted-call";
import { type OpenedPass, openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassDeps } from "../pass-frame/pass-deps";
import { type PassResult, resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, openUnit } from "../pass-frame/run-unit";

const newStats = () => ({
  chapters: 0,
  /** Written before. */
  skipped: 0,
  generated: 0,
  /** Of which nothing is known that a report could speak of. */
  skippedNoInput: 0,
  sceneCandidates: 0,
});
export type ReportStats = ReturnType<typeof newStats>;

export interface ReportRun {
  pass: OpenedPass;
  kind: DeconReportKind;
  stats: ReportStats;
}

export interface ReportForm {
  kind: DeconReportKind;
  /** One report for the whole book. */
  isOneUnit?: boolean;
  /** Those that have such reports; all when left out. */
  tiers?: readonly DeconTier[];
}

/** A pass that writes reports of one kind for the author. */
export function reportPass({ kind, isOneUnit = false, tiers }: ReportForm, write: (run: ReportRun) => Promise<void>) {
  const form: PassForm = {
    pass: `p5:${kind}`,
    isOneUnit,
    waitsForChapters: true,
    announcesUnits: true,
    unreadable: "无法装配输出基面",
    blank: "无可产出面",
    cutOff: { status: "capped", addition: "——已挂起（不落半程报告），调整预算后续跑" },
  };
  return (jobId: string, deps: PassDeps): Promise<PassResult<ReportStats>> => {
    const stats = newStats();
    return resultOf(stats, async () => {
      const tier = deps.records.getDeconJob(jobId)?.tier;
      if (tier && tiers && !tiers.includes(tier)) {
        deps.log.warn({ jobId, tier, pass: form.pass }, "decon p5: tier gate skipped this kind (wiring belt)");
        return;
      }
      const pass = await openPass(jobId, deps, form);
      stats.chapters = pass.book.material.chapters.length;
      await write({ pass, kind, stats });
    });
  };
}

/** Undefined when the report stands as it was written. */
export async function openReportUnit({ pass, kind, stats }: ReportRun, name: string): Promise<DeconUnit | undefined> {
  const unit = await openUnit(pass, name, () => storedHashOf(pass, kind, name));
  if (!unit) stats.skipped += 1;
  return unit;
}

/** Asks for the text of a report. Models like to put Markdown into a code fence, where the author would read its signs. */
export async function askForReport(unit: DeconUnit, question: Omit<DeconQuestion, "slot">): Promise<string> {
  const answer = await askTwice(unit, {
    slot: "writer-draft",
    ...question,
    repeats: ["rejected", "empty"],
    parse: (reply) => (/^```(?:markdown|md)\s(.*?)(?:```)?$/s.exec(reply)?.[1]?.trim() ?? reply) || undefined,
    correction: "注意：上一次的回复是空的。直接写出报告的正文。",
    rejected: `${question.label}生成结果为空——已挂起（不落空报告）`,
    warning: "decon p5: report is empty - asking once more",
  });
  if (!answer.ok) throw unit.endOn(answer);
  return answer.reply;
}

export interface WrittenReport {
  contentMd: string;
  /** The passages that it speaks of. */
  anchors: DeconSpan[];
  /** Names the report in a failure. */
  label: string;
}

export function storeReport(
  { pass, kind, stats }: ReportRun,
  unit: DeconUnit,
  { contentMd, anchors, label }: WrittenReport,
): void {
  const { jobId, deps } = pass;
  const isStored = unit.store(`report:${kind}:${unit.name}`, () => {
    const updatedAt = deps.now().toISOString();
    const row = { jobId, kind, unit: unit.name, contentMd, anchors, dimension: null, updatedAt };
    return deps.records.upsertDeconReport(row) ? storedHashOf(pass, kind, unit.name) : undefined;
  });
  if (!isStored) throw unit.failAnew(`${label}报告落库被写侧门拒收（内部错误——payload 与契约漂移，请报告）`);
  stats.generated += 1;
}

function storedHashOf({ jobId, deps }: OpenedPass, kind: DeconReportKind, unit: string): string | undefined {
  const report = deps.records.getDeconReport(jobId, kind, unit);
  return report ? hashDeconReportOutput(report) : undefined;
}

/** Of a report as it reads back. */
export const hashDeconReportOutput = ({ contentMd, anchors }: Pick<DeconReportRow, "contentMd" | "anchors">): string =>
  contentHashOf(JSON.stringify({ contentMd, anchors }));
