/*
 * Checks what the director's edits and version commits do when a tool answers, changes nothing or
 * throws. The tools are replaced by handlers given by id, and the recorded calls show which tools
 * were asked, in which order and with what parameters.
 */
import { afterEach, expect, it, vi } from "vitest";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import { logger } from "../runs/logger";
import { makeToolContext } from "../tools/call-tool";
import { applyDirectorAtomicEdits, buildRevisionCommitMessage, commitRevisionNode } from "./land-edits";

// Failures and saved versions are logged by the code under test, which would clutter the test
// output.
logger.level = "silent";
afterEach(() => vi.restoreAllMocks());

/**
 * One action of each kind, because an empty list would skip its tool call and the expected pair of
 * calls would not come about.
 */
const context = makeToolContext("/长夜");
const edits = {
  proposals: [],
  sceneGraphActions: [{ op: "remove_scene" as const, id: "s1" }],
  promiseActions: [{ type: "remove_promise" as const, promiseId: "p1" }],
  validation: { valid: true, newIssues: [], blockingIssues: [] },
};
const patch = (field: string) => ({ type: "field_patch", field, action: "set", data: { nodes: [] }, fieldVersion: 2 });
/**
 * Throws inside a tool's handler. The error must not reach the caller, or the second call would
 * not be made.
 */
const fail = () => {
  throw new Error("busy");
};

it.each([
  {
    what: "has the edits wait for the author",
    autoApply: false,
    graph: () => patch("scene_graph"),
    outcome: { sceneGraphPatch: patch("scene_graph"), promisePatch: patch("promise_registry") },
  },
  {
    what: "reports the graph that was written",
    autoApply: true,
    graph: () => ({ applied: true, data: { nodes: [] } }),
    outcome: { sceneGraphRefreshed: { nodes: [] } },
  },
  { what: "reports no graph where nothing changed", autoApply: true, graph: () => ({ applied: false }), outcome: {} },
  { what: "goes on to the promises when the graph fails", autoApply: true, graph: fail, outcome: {} },
])("$what", async ({ autoApply, graph, outcome }) => {
  // The promise tool answers with a patch in each case, yet only the first expects promisePatch:
  // with autoApply on, that answer is not passed on.
  const calls = answerTools({ scene_graph_update: graph, promise_ledger_update: () => patch("promise_registry") });
  expect(await applyDirectorAtomicEdits(edits, autoApply, context)).toEqual(outcome);
  expect(calls).toEqual([
    { id: "scene_graph_update", parameters: { actions: edits.sceneGraphActions, autoApply } },
    { id: "promise_ledger_update", parameters: { actions: edits.promiseActions, autoApply } },
  ]);
});

// The last column is the number of commits expected. A failed status is not taken for a clean
// project, so the third row still expects one.
it.each([
  ["saves a version of what has changed", () => ({ count: 2 }), 1],
  ["saves none of a clean project", () => ({ count: 0 }), 0],
  ["tries to save one when nobody can say what has changed", fail, 1],
])("%s", async (_, git_status, versions) => {
  const calls = answerTools({ git_status, git_commit: () => ({}) });
  await commitRevisionNode(buildRevisionCommitMessage("结构编辑", "Director-atomic-edit"), context);
  const saved = calls.filter(({ id }) => id === "git_commit");
  expect(saved).toHaveLength(versions);
  for (const { parameters } of saved)
    expect(parameters).toEqual({ message: "revision: 结构编辑 (Director-atomic-edit)" });
});
