/*
 * Checks which kind a pause resolves to, from its record, its findings and the time passed. Rows
 * that carry several signals at once pin down which of them wins.
 */
import { expect, it } from "vitest";
import type { EscalateFindingsEntry } from "../../agent-panel/escalate-findings";
import type { PausedReview } from "../../agent-panel/records";
import { resolveReviewPauseKind } from "./pause-kind";

const review = (stage: string, more?: object): PausedReview => ({
  type: "chapter_review",
  stage,
  resumeOptions: [],
  ...more,
});
const suspended = { researchSuspension: {} };
/**
 * Only the number of items matters to the resolver, so empty objects will do.
 */
const findings = (count: number) => ({ items: Array(count).fill({}) }) as unknown as EscalateFindingsEntry;

it.each([
  ["final", review("final", suspended), findings(1)],
  ["suspension", review("brief", suspended), undefined],
  ["brief", review("brief"), findings(1)],
  ["guard", review("revision-guard"), undefined],
  ["draft", review("verdict"), undefined],
  ["escalate", undefined, findings(1)],
  ["stub", undefined, findings(0)],
])("a pause of kind %s", (kind, pausedReview, escalateFindings) => {
  expect(resolveReviewPauseKind({ paused: true, pausedReview, escalateFindings })).toBe(kind);
  // The same input must give null once the run is not paused.
  expect(resolveReviewPauseKind({ paused: false, pausedReview, escalateFindings })).toBeNull();
});

it("waits eight seconds for what there is to decide", () => {
  const kindAt = (now: number) =>
    resolveReviewPauseKind({
      paused: true,
      pausedReview: undefined,
      escalateFindings: undefined,
      pausedUpdatedAt: 1000,
      now,
    });
  // Counted from 1000: 999 lies before the pause, 8999 is 7999 ms in, and 9000 makes the full
  // 8000, which is already outside.
  expect([999, 1000, 8999, 9000].map(kindAt)).toEqual(["stub", "pending", "pending", "stub"]);
});
