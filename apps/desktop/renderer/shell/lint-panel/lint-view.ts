import type {
  LintChapterFile,
  LintClassifyResult,
  LintDensityIssue,
  LintFixPatch,
  LintFullReport,
  LintIssue,
  LintLevel,
  LintRuleText,
  LintSkippedChapter,
  LintVerdict,
} from "@tessary/shared-contracts";
import { groupByKey } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";

/** The heading and the line below the list still tell of all of them. */
export const MAX_RENDERED_ISSUES = 300;

export interface IssueGroup {
  ruleId: string;
  title: string;
  issues: LintIssue[];
}

export interface ReportView {
  issues: readonly LintIssue[];
  densityIssues: readonly LintDensityIssue[];
  levelCounts: Readonly<Record<LintLevel, number>>;
  /** Chapters that could not be scanned as they should. */
  degradedChapterIds: readonly string[];
}

export function viewOfReport({ chapters }: LintFullReport): ReportView {
  const issues = chapters.flatMap((chapter) => chapter.issues);
  const levelCounts = { high: 0, medium: 0, low: 0 };
  for (const { level } of issues) levelCounts[level] += 1;
  return {
    issues,
    densityIssues: chapters.flatMap((chapter) => chapter.densityIssues),
    levelCounts,
    degradedChapterIds: chapters.filter(({ degraded }) => degraded).map(({ chapterId }) => chapterId),
  };
}

export const ofLevel = (issues: readonly LintIssue[], filter: "all" | LintLevel): readonly LintIssue[] =>
  filter === "all" ? issues : issues.filter(({ level }) => level === filter);

/** By rule, in the order in which the rules come up among the issues that are shown. */
export function groupByRule(issues: readonly LintIssue[]): IssueGroup[] {
  const shown = issues.slice(0, MAX_RENDERED_ISSUES);
  return [...groupByKey(shown, ({ ruleId }) => ruleId)].map(([ruleId, ofRule]) => ({
    ruleId,
    title: ofRule[0]?.title ?? ruleId,
    issues: ofRule,
  }));
}

/** Each finding, and what to do about it on a line of its own. */
export const withAdvice = (
  findings: readonly LintDensityIssue[],
  rules: Readonly<Record<string, LintRuleText>>,
): (LintDensityIssue | string)[] =>
  findings.flatMap((finding) => {
    const advice = rules[finding.ruleId]?.message;
    return advice ? [finding, advice] : [finding];
  });

/** Such as "not written yet ×3, only the first part was checked". */
export const summarizeSkipped = (skipped: readonly LintSkippedChapter[], t: Lookup): string =>
  [...groupByKey(skipped, ({ reason }) => reason)]
    .map(([reason, { length }]) => t(`lint.skipReason.${reason}`) + (length > 1 ? ` ×${length}` : ""))
    .join(t("common.listSeparator"));

/** Line breaks in a finding and in what should stand there, as signs that can be seen. */
export const withVisibleBreaks = (text: string): string => text.replaceAll(/(\\r)?\\n|\r?\n/g, "↵");

export const isDeletionPatch = (patch: LintFixPatch): boolean => patch.replacements[0] === "";

export interface ChapterPatches {
  chapterId: string;
  patches: LintFixPatch[];
  deletions: number;
}

export const patchesByChapter = (patches: readonly LintFixPatch[]): ChapterPatches[] =>
  [...groupByKey(patches, ({ chapterId }) => chapterId)].map(([chapterId, ofChapter]) => ({
    chapterId,
    patches: ofChapter,
    deletions: ofChapter.filter(isDeletionPatch).length,
  }));

/** A judgement that could not be had says nothing, whatever it carries. */
export const verdictsByRule = (result: LintClassifyResult | null): ReadonlyMap<string, LintVerdict> =>
  new Map(result && !result.degraded ? result.verdicts.map((verdict) => [verdict.ruleId, verdict]) : []);

/** The title of a scanned chapter, or its id. */
export function chapterNames(files: readonly LintChapterFile[]): (chapterId: string) => string {
  const titles = new Map(files.map(({ chapterId, title }) => [chapterId, title]));
  return (chapterId) => titles.get(chapterId) || chapterId;
}
