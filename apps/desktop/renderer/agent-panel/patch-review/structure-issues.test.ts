import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { indexIssuesByTarget, summarizeIssues } from "./structure-issues";

const issue = (severity: string, more: Partial<SceneGraphIssue> = {}) =>
  ({ code: "causal-cycle", severity, message: "因果成环", targets: [], ...more }) as SceneGraphIssue;

it("sums up issues, the worst first, and takes an unknown severity seriously", () => {
  expect(summarizeIssues([])).toEqual({
    counts: { error: 0, warning: 0, info: 0 },
    worst: undefined,
    count: 0,
    title: undefined,
  });
  expect(summarizeIssues([issue("info"), issue("warning", { suggestion: "拆一条边" })])).toEqual({
    counts: { error: 0, warning: 1, info: 1 },
    worst: "warning",
    count: 2,
    title: "因果成环\n因果成环\n→ 拆一条边",
  });
  expect(summarizeIssues([issue("fatal")]).worst).toBe("error");
});

it("finds the issues of a scene, an edge and a line", () => {
  const both = issue("error", {
    targets: [
      { kind: "node", id: "S-1" },
      { kind: "edge", id: "E-2" },
    ],
  });
  const more = issue("info", { targets: [{ kind: "node", id: "S-1" }] });
  const { node, edge, line } = indexIssuesByTarget([both, more]);
  expect([[...node], [...edge], [...line]]).toEqual([[["S-1", [both, more]]], [["E-2", [both]]], []]);
});
