/*
 * Checks how proposals wait for the author's decision: how new ones join those already there, how
 * refused ones come back, and what is derived from a proposed scene graph. The small builders make
 * patches, sets and entries, which the tests pass through `stagePatches` and `putBackPatches`,
 * comparing order, ticks and ids. Two further tests cover the exemptions for accepted errors and
 * the search for added scenes.
 */
import type { FieldPatchEntry, FieldPatchSet, SceneGraphIssue } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { buildArtOverridesForErrors } from "./accepted-errors";
import { diffAddedNodeIds } from "./added-scenes";
import { type PendingPatchEntry, putBackPatches, stagePatches } from "./staged-patches";

const patch = (field: FieldPatchEntry["field"], data: unknown): FieldPatchEntry => ({
  field,
  data,
  action: "set",
  fieldVersion: 1,
  generatedBy: "test",
});
/**
 * Without an `episodeId` the chapter id is the key by which two drafts count as the same.
 */
const draft = (chapterId: string, content = "") => patch("chapter_candidate", { chapterId, candidate: { content } });
/**
 * The seconds are the number of patches, so sets of different size differ in `createdAt`: three
 * patches give `00:00:03Z`. Above nine the text would no longer be a valid time.
 */
const set = (runId: string, ...patches: FieldPatchEntry[]): FieldPatchSet => ({
  runId,
  patches,
  createdAt: `2025-01-01T00:00:0${patches.length}Z`,
});
/**
 * `place` counts from 0; the entry passed in stays unchanged.
 */
const untick = ({ patch }: PendingPatchEntry, place: number): PendingPatchEntry => ({
  patch: { ...patch, patches: patch.patches.map((one, at) => (at === place ? { ...one, isSelected: false } : one)) },
});
const ticks = ({ patch }: PendingPatchEntry) => patch.patches.map(({ isSelected }) => isSelected);

test("proposals stand side by side, each with its tick; only a newer draft of a chapter replaces the older", () => {
  const first = untick(stagePatches(undefined, set("run", patch("asset_cards", 1), draft("c1"), draft("c2"))), 1);
  const joined = stagePatches(first, set("other", draft("c1", "二稿"), patch("asset_cards", 2)));
  expect(joined.patch).toMatchObject({
    runId: "run",
    createdAt: first.patch.createdAt,
    patches: [patch("asset_cards", 1), draft("c1", "二稿"), draft("c2"), patch("asset_cards", 2)],
  });
  // The new draft of `c1` takes over the cleared tick at place 1, while the second `asset_cards`
  // patch is appended with a tick.
  expect(ticks(joined)).toEqual([true, false, true, true]);
  expect(new Set(joined.patch.patches.map(({ id }) => id)).size).toBe(4);
});

test("what could not be stored waits again, selected, except a draft of which a newer one has come", () => {
  const failed = set("run", draft("c1", "一稿"), draft("c2"), patch("outline", 1));
  const newer = untick(stagePatches(undefined, set("later", draft("c1", "二稿"), patch("outline", 2))), 0);
  const waiting = putBackPatches(newer, failed);
  expect(waiting.patch).toMatchObject({
    runId: "later",
    patches: [draft("c2"), patch("outline", 1), draft("c1", "二稿"), patch("outline", 2)],
  });
  // Without `former` all places are equal, so the stable sort leaves the returned patches ahead of
  // the newer ones.
  expect(ticks(waiting)).toEqual([true, true, false, true]);

  const [card, itsChange] = stagePatches(undefined, set("run", patch("asset_cards", 1), patch("asset_cards", 2))).patch
    .patches;
  if (!card || !itsChange) throw new Error("Both wait");
  const left = { patch: { ...set("run"), patches: [card] } };
  const refused = { ...set("run"), patches: [itsChange] };
  // `itsChange` is put in front of `card` at first; their places in `former`, 1 and 0, restore the
  // order. This works because a patch that has an id keeps it.
  expect(putBackPatches(left, refused, [card, itsChange]).patch.patches).toEqual([card, itsChange]);
});

test("an accepted error is exempt once, for the scenes that it names", () => {
  const issue = (code: string, ...ids: string[]): SceneGraphIssue => ({
    code,
    severity: "error",
    message: "",
    targets: ids.map((id) => ({ kind: "node", id })),
  });
  // Sorted and without repeats, the first two both name `a,b` and yield one override; `c` is
  // exempt already.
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
  // With no complete former structure to compare, no scene counts as new.
  expect([undefined, { nodes: [] }, null].map((old) => diffAddedNodeIds(old, graph("a")))).toEqual([[], [], []]);
});
