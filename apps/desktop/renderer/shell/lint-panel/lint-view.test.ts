/*
 * Tests the functions that turn lint results into what the panel shows, on small made-up data and
 * without drawing anything. They cover the cut at 300 findings, the grouping by rule, reason and
 * chapter, and the verdicts of a degraded judgement.
 */
import type { LintFullReport, LintIssue, LintLevel } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { translate } from "../../locales/translate";
import { groupByRule, ofLevel, patchesByChapter, summarizeSkipped, verdictsByRule, viewOfReport } from "./lint-view";

/**
 * Carries just the fields the tested functions read; the cast hides the others, so a function that
 * starts to read one will find it undefined here.
 */
const issue = (ruleId: string, level: LintLevel, chapterId = "c1") =>
  ({ ruleId, title: `规则 ${ruleId}`, level, chapterId }) as LintIssue;
const reportOf = (...chapters: object[]) => ({ chapters }) as LintFullReport;

it("counts every finding, groups what is shown, and cuts a group with the list", () => {
  // 302 findings, with the last one beyond the cut and of the same rule as the first.
  const issues = [issue("a", "high"), ...Array.from({ length: 300 }, () => issue("b", "low", "c2")), issue("a", "low")];
  const view = viewOfReport(
    reportOf(
      { chapterId: "c1", issues, densityIssues: [] },
      { chapterId: "c2", issues: [], densityIssues: [], degraded: true },
    ),
  );
  expect(view).toMatchObject({ levelCounts: { high: 1, medium: 0, low: 301 }, degradedChapterIds: ["c2"] });
  const sizes = (filter: "all" | LintLevel) =>
    groupByRule(ofLevel(view.issues, filter)).map(({ title, issues: shown }) => `${title} ${shown.length}`);
  // The first 300 are one of rule a and 299 of rule b. For "low" the filter leaves 301, and the
  // cut then drops the one of rule a.
  expect(sizes("all")).toEqual(["规则 a 1", "规则 b 299"]);
  expect(sizes("low")).toEqual(["规则 b 300"]);
  expect(sizes("medium")).toEqual([]);
});

it("sums up what was left out, and which chapters can be mended", () => {
  const reasons = ["not-landed", "multi-section", "not-landed", "not-landed"] as const;
  const t = (key: string) => translate("zh-CN", key);
  const skipped = reasons.map((reason) => ({ chapterId: "c", reason }));
  // Reasons come in the order they first appear, and a reason met once gets no number.
  expect(summarizeSkipped(skipped, t)).toBe("还没有写 ×3、只检查了第一节");

  const span = { line: 1, column: 1, endLine: 1, endColumn: 2 };
  const patch = (chapterId: string, replacement: string) => ({
    chapterId,
    filePath: "/x.md",
    ruleId: "a",
    span,
    replacements: [replacement],
  });
  // Chapter c2 leads because its patch comes first, and its empty replacement is the one deletion.
  expect(patchesByChapter([patch("c2", ""), patch("c1", "像"), patch("c2", "像")])).toMatchObject([
    { chapterId: "c2", deletions: 1, patches: [{}, {}] },
    { chapterId: "c1", deletions: 0 },
  ]);
});

it("takes no verdict from a judgement that could not be had", () => {
  // The same verdicts go in twice, so the flag alone makes the difference.
  const verdicts = [{ ruleId: "a", truePositiveRatio: 0.5, note: "" }];
  expect(verdictsByRule({ verdicts, degraded: false }).get("a")).toBe(verdicts[0]);
  expect(verdictsByRule({ verdicts, degraded: true }).size).toBe(0);
});
