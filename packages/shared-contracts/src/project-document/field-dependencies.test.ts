/*
 * Pins down how writing one field marks others as stale. The expected lists are compared in order,
 * so moving an edge in `DEPENDENCY_EDGES` can break them even when the same fields are reached.
 * Stale marks and sync events are checked against that same walk over the edges.
 */
import { expect, test } from "vitest";
import type { CreativeFieldKey } from "./creative-fields";
import {
  clearStaleFields,
  computeAffectedFields,
  createSyncEvent,
  DEPENDENCY_EDGES,
  markStaleFields,
  workflowSyncEventSchema,
} from "./field-dependencies";

/**
 * `scene_graph` comes last because its edges stand at the end of the derivations.
 */
const afterOutline: CreativeFieldKey[] = [
  "growth_curve",
  "pacing_curve",
  "emotion_curve",
  "promise_registry",
  "episode_outlines",
  "scene_graph",
];

test.each<[CreativeFieldKey, CreativeFieldKey[]]>([
  ["asset_cards", ["world_setting", "outline", ...afterOutline]],
  ["relationship_graph", ["world_setting", "outline", ...afterOutline]],
  ["world_setting", ["outline", ...afterOutline]],
  ["outline", afterOutline],
  ["promise_registry", ["episode_outlines"]],
  ["scene_graph", []],
  ["creative_brief", []],
])("writing %s affects what is drawn from it", (changed, affected) => {
  expect(computeAffectedFields(changed)).toEqual(affected);
});

test("each dependency is told once", () => {
  // The derivation lists add up to 7 + 7 + 6 + 5 + 4 + 4 distinct pairs, so a new dependency
  // changes this number.
  expect(new Set(DEPENDENCY_EDGES.map((edge) => `${edge.upstream} ${edge.downstream}`)).size).toBe(33);
});

test("stale marks are added once and cleared wherever they stand", () => {
  expect(markStaleFields(["scene_graph", "info_release_map"], "growth_curve")).toEqual([
    "scene_graph",
    "info_release_map",
    "episode_outlines",
  ]);
  // `creative_brief` affects nothing, yet the set still folds the double mark into one.
  expect(markStaleFields(["outline", "outline"], "creative_brief")).toEqual(["outline"]);
  expect(clearStaleFields(["outline", "scene_graph", "outline"], ["outline"])).toEqual(["scene_graph"]);
});

test("a sync event is valid, has an id of its own and names what the change affects", () => {
  const change = { source: "user", field: "growth_curve", fromVersion: 1, toVersion: 2, reason: "" } as const;
  const event = createSyncEvent(change);
  expect(workflowSyncEventSchema.parse(event)).toEqual({ ...event, ...change, affectedFields: ["episode_outlines"] });
  // A UUID has 36 characters: 32 hex digits and 4 hyphens.
  expect(event.id).toMatch(/^evt_[0-9a-f-]{36}$/);
  expect(createSyncEvent(change).id).not.toBe(event.id);
});
