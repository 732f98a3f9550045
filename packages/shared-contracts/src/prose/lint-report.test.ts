/*
 * Shows which changes to a valid issue or report the lint schemas accept, refuse or drop.
 */
import { expect, test } from "vitest";
import { lintChapterReportSchema, lintIssueSchema } from "./lint-report";

/**
 * The hit covers columns 3 to 6, the end included: four characters after the two of `before`.
 */
const issue = {
  ruleId: "r1",
  namespace: "套话",
  title: "油然而生",
  level: "high",
  review: "agent",
  fixability: "auto",
  chapterId: "第01章",
  line: 1,
  column: 3,
  endLine: 1,
  endColumn: 6,
  match: "油然而生",
  context: { before: "恐惧", current: "油然而生", after: "。" },
};

test("a lint issue takes known keys, positions from 1 and a deletion as its fix", () => {
  const accepts = (change: object) => lintIssueSchema.safeParse({ ...issue, ...change }).success;
  expect(accepts({})).toBe(true);
  expect(accepts({ fix: { replacements: [""] } })).toBe(true);
  expect(accepts({ fix: { replacements: [] } })).toBe(false);
  // Refused because the object is strict: the key for this is `level`.
  expect(accepts({ severity: "high" })).toBe(false);
  expect(accepts({ line: 0 })).toBe(false);
});

test("a chapter report is closed, its summary is not", () => {
  const report = {
    chapterId: "第01章",
    issues: [issue],
    densityIssues: [],
    summary: { total: 1, high: 1, medium: 0, low: 0, visibleChars: 7 },
    upstream: { repo: "rules", commit: "abcdef0", ruleVersion: "3.0.0" },
  };
  // The summary schema is not strict, so parsing succeeds and drops `density`, giving back
  // `report`. The same kind of extra key on the report itself is an error.
  const withMore = { ...report, summary: { ...report.summary, density: 0 } };
  expect(lintChapterReportSchema.parse(withMore)).toEqual(report);
  expect(lintChapterReportSchema.safeParse({ ...report, total: 1 }).success).toBe(false);
});
