/*
 * Checks what the schemas of run records accept, refuse, fill in or drop. Mostly a valid record is
 * built first and then varied by spreading a change over it, so that a refusal can be traced to
 * that change. Feedback payloads are also read from raw JSON text, where damage yields undefined
 * instead of an exception.
 */
import { expect, test } from "vitest";
import { batchRunStateSchema } from "./batch-run";
import { deserializeFeedbackPayload, feedbackLedgerWriteRequestSchema } from "./feedback-ledger";
import { lintChapterReportSchema, lintIssueSchema } from "./lint-report";
import { sceneWeightSignalSchema } from "./scene-signals";

/**
 * The end column is inclusive: 恐惧 takes columns 1 and 2, so the four characters of the match fill
 * 3 to 6.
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
  // Replacing the match with an empty text deletes it; an empty list would offer no replacement
  // and is refused.
  expect(accepts({ fix: { replacements: [""] } })).toBe(true);
  expect(accepts({ fix: { replacements: [] } })).toBe(false);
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
  const withMore = { ...report, summary: { ...report.summary, density: 0 } };
  // The unknown density is dropped from the summary without an error, whereas an unknown key on
  // the report itself is refused.
  expect(lintChapterReportSchema.parse(withMore)).toEqual(report);
  expect(lintChapterReportSchema.safeParse({ ...report, total: 1 }).success).toBe(false);
});

test("a damaged feedback payload reads as nothing", () => {
  expect(deserializeFeedbackPayload("{}")).toEqual({});
  // The first three are valid JSON but not objects; the last breaks off in the middle.
  for (const raw of ["[1,2]", "null", "42", '{"verdict":']) expect(deserializeFeedbackPayload(raw)).toBeUndefined();
  const request = { episodeId: "e1", artifactKey: "review.latest", payload: {} };
  expect(feedbackLedgerWriteRequestSchema.parse(request)).toEqual(request);
  expect(feedbackLedgerWriteRequestSchema.safeParse({ ...request, artifactKey: "lint_report" }).success).toBe(false);
  expect(feedbackLedgerWriteRequestSchema.safeParse({ ...request, payload: [] }).success).toBe(false);
});

test("a batch begins with scenes and nothing done", () => {
  const batch = {
    batchId: "b1",
    createdAt: 1_000,
    orderedSceneIds: ["s1"],
    gear: "smart",
    status: "running",
    chapterMap: { s1: "第01章" },
  };
  expect(batchRunStateSchema.parse(batch)).toEqual({ ...batch, doneSceneIds: [] });
  for (const change of [{ orderedSceneIds: [] }, { createdAt: 1.5 }, { createdAt: -1 }, { gear: "off" }]) {
    expect(batchRunStateSchema.safeParse({ ...batch, ...change }).success).toBe(false);
  }
});

test("only an anchor's card names an anchor type", () => {
  const card = { sceneId: "s1", storyTime: 0, role: "normal", causalEdgeCount: 0, outlineRichness: "none" };
  // The card names neither list, so both empty lists are filled in by the schema.
  expect(sceneWeightSignalSchema.parse(card)).toMatchObject({ promiseBeats: [], worldStateSubjects: [] });
  expect(sceneWeightSignalSchema.safeParse({ ...card, anchorType: "normal" }).success).toBe(false);
});
