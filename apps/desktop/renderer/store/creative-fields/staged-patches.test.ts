import type { FieldPatchEntry, FieldPatchSet, SceneGraphIssue } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { buildArtOverridesForErrors } from "./accepted-errors";
import { diffAddedNodeIds } from "./added-scenes";
import { putBackPatches, stagePatches } from "./staged-patches";

const patch = (field: FieldPatchEntry["field"], data: unknown): FieldPatchEntry => ({
  ...{ field, data, action: "set", fieldVersion: 1, generatedBy: "test" },
});
const draft = (chapterId: string, content = "") => patch("chapter_candidate", { chapterId, candidate: { content } });
const set = (runId: string, ...patches: FieldPatchEntry[]): FieldPatchSet => ({
  ...{ runId, patches, createdAt: `2025-01-01T00:00:0${patches.length}Z` },
});

test("patches of one run join, newer ones in place of older ones; another run begins anew", () => {
  const first = stagePatches(undefined, set("run", patch("outline", 1), draft("c1"), draft("c2")));
  const chosen = { ...first, selections: { ...first.selections, outline: false } };
  const joined = stagePatches(chosen, set("run", draft("c1", "二稿"), patch("outline", 2), patch("asset_cards", 3)));
  expect(joined.patch).toEqual({
    ...set("run", patch("outline", 2), draft("c1", "二稿"), draft("c2"), patch("asset_cards", 3)),
    createdAt: first.patch.createdAt,
  });
  expect(joined.selections).toEqual({ outline: false, chapter_candidate: true, asset_cards: true });

  const other = set("other", patch("outline", 4));
  expect(stagePatches(joined, other)).toEqual({ patch: other, selections: { outline: true }, issues: [] });
});

test("what could not be stored waits again, selected, unless something newer has come", () => {
  const failed = set("run", draft("c1", "一稿"), draft("c2"));
  expect(putBackPatches(undefined, failed)).toEqual(stagePatches(undefined, failed));
  const newer = stagePatches(undefined, set("later", draft("c1", "二稿"), patch("outline", 1)));
  const waiting = { ...newer, selections: { chapter_candidate: false, outline: false } };
  expect(putBackPatches(waiting, failed)).toMatchObject({
    patch: { runId: "later", patches: [draft("c2"), draft("c1", "二稿"), patch("outline", 1)] },
    selections: { chapter_candidate: true, outline: false },
  });
});

test("an accepted error is exempt once, for the scenes that it names", () => {
  const issue = (code: string, ...ids: string[]): SceneGraphIssue => ({
    ...{ code, severity: "error", message: "" },
    targets: ids.map((id) => ({ kind: "node", id })),
  });
  const issues = [issue("cycle", "b", "a", "b"), issue("cycle", "a", "b"), issue("empty"), issue("cycle", "c")];
  const overrides = buildArtOverridesForErrors(issues, [{ check: "cycle", scope: "c" }]);
  expect(overrides).toEqual([
    { check: "cycle", scope: "a,b", reason: "accept-with-error override" },
    { check: "empty", reason: "accept-with-error override" },
  ]);
  expect(buildArtOverridesForErrors(issues, [...overrides, { check: "cycle", scope: "c" }])).toEqual([]);
});

test("only scenes that are new in a structure are pointed out", () => {
  const graph = (...ids: string[]) => ({ nodes: ids.map((id) => ({ id })), lines: [], edges: [] });
  expect(diffAddedNodeIds(graph("a"), graph("c", "a", "b"))).toEqual(["c", "b"]);
  expect([undefined, { nodes: [] }, null].map((old) => diffAddedNodeIds(old, graph("a")))).toEqual([[], [], []]);
});
