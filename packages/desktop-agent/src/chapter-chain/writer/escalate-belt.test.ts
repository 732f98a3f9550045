/*
 * Runs the belt over briefs with and without something the author must decide, starting from the
 * same passing outcome.
 */
import type { ResearchBrief, ResearchBriefDeviation } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { applyEscalateBelt, type VerificationOutcome } from "./escalate-belt";

const deviation: ResearchBriefDeviation = { scene_ref: "s1", plan_says: "下山", brief_says: "留下", reason: "腿伤" };
const brief: ResearchBrief = { entries: [], issues: [], execution_plan: [], deviations: [], plan: "从雨夜写起" };
/**
 * Marked as degraded to show that an untouched outcome keeps its mark, while an escalation drops
 * it.
 */
const pass: VerificationOutcome = { kind: "pass", degraded: true };

// An approval is matched by scene and plan: another reason still counts as approved, another
// plan_says does not.
it.each([
  ["nothing stands against it", {}, undefined, pass],
  ["a remark", { issues: [{ desc: "雨", severity: "warn" as const }] }, undefined, pass],
  [
    "a contradiction",
    { issues: [{ desc: "雨", severity: "contradiction" as const }] },
    undefined,
    { kind: "escalate" },
  ],
  ["a deviation", { deviations: [deviation] }, [], { kind: "escalate" }],
  ["an approved deviation", { deviations: [deviation] }, [{ ...deviation, reason: "天黑" }], pass],
  [
    "approved for another plan",
    { deviations: [deviation] },
    [{ ...deviation, plan_says: "上山" }],
    { kind: "escalate" },
  ],
])("leaves to the author what is theirs to decide: %s", (_, found, approved, expected) => {
  expect(applyEscalateBelt({ ...brief, ...found }, pass, approved)).toEqual(expected);
});
