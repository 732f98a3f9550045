import { type SceneGraphIssue, sceneGraphSchema, validateSceneGraph } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { type Lookup, translate } from "../../locales/translate";
import { composeBadgeTitle, indexIssuesByTarget, summarizeIssues } from "./structure-issues";

const issue = (severity: string, more: Partial<SceneGraphIssue> = {}) =>
  ({ code: "causal-cycle", severity, message: "因果成环", targets: [], ...more }) as SceneGraphIssue;

it("sums up issues, the worst first, and takes an unknown severity seriously", () => {
  expect(summarizeIssues([])).toEqual({
    counts: { error: 0, warning: 0, info: 0 },
    worst: undefined,
    count: 0,
  });
  expect(summarizeIssues([issue("info"), issue("warning", { suggestion: "拆一条边" })])).toEqual({
    counts: { error: 0, warning: 1, info: 1 },
    worst: "warning",
    count: 2,
  });
  expect(summarizeIssues([issue("fatal")]).worst).toBe("error");
});

it("tells all issues with their suggestions in the language of the window", () => {
  const english: Lookup = (key, values) => translate("en-US", key, values);
  const [cycle] = validateSceneGraph(
    sceneGraphSchema.parse({
      nodes: ["a", "b"].map((id) => ({ id, storyTime: 0, presentationOrder: { chapter: 0, pos: 0 } })),
      edges: ["a", "b"].map((id) => ({ id, from: id, to: id === "a" ? "b" : "a", type: "CAUSAL" })),
    }),
  );
  const told = composeBadgeTitle([issue("info", { message: "别的" }), cycle as SceneGraphIssue], english);
  expect(told).toMatch(/^别的\n[\x20-\x7E’“”]+\n→ [\x20-\x7E’“”]+$/);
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
