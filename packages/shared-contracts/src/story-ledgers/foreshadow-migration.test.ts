/*
 * Runs stored foreshadow ledgers through transformForeshadowToPromise and checks the promises and
 * beats that come out. One full entry covers the field mapping, a table covers which beats an
 * entry yields, and damaged input shows what is skipped or replaced by a default.
 */
import { afterEach, expect, test, vi } from "vitest";
import { transformForeshadowToPromise } from "./foreshadow-migration";

afterEach(() => vi.restoreAllMocks());

const sword = { id: "f1", title: "断剑", content: "断剑的另一半在谁手里" };
const migrate = (...items: unknown[]) => transformForeshadowToPromise({ items });

test("a resolved entry becomes a promise that is planted and paid off", () => {
  const entry = {
    ...sword,
    status: "resolved",
    plant_ref: "s1",
    target_resolve_ref: "s8",
    actual_resolve_ref: "s9",
    planted_at: "2024-01-02 03:04:05",
    notes: null,
    category: "prophecy",
    tags: ["剑"],
    hint_text: "剑柄上的缺口",
    resolution_notes: "兑现得早了",
    related_foreshadow_ids: ["f2"],
  };
  // The null notes have to be dropped before validation, since an optional text refuses null; the
  // hint and the resolution note then make up the promise's notes.
  const registry = transformForeshadowToPromise({ items: [entry], version: 4, updatedBy: "user" });
  expect(registry).toMatchObject({ version: 4, updatedBy: "user" });
  expect(registry.promises).toMatchObject([
    {
      id: "f1",
      summary: sword.content,
      status: "fulfilled",
      category: "setup_payoff",
      source_type: "migrated_foreshadow",
      tags: ["剑", "fs:prophecy"],
      notes: "[暗示] 剑柄上的缺口\n[兑现备注] 兑现得早了",
      related_promise_ids: ["f2"],
    },
  ]);
  // The entry has no resolved_at, so the payoff beat takes planted_at as well, rewritten from the
  // form with a space to UTC.
  const created_at = "2024-01-02T03:04:05Z";
  expect(registry.beats).toEqual([
    { id: "f1::s1", promiseId: "f1", sceneRef: "s1", kind: "plant", created_at },
    { id: "f1::s9", promiseId: "f1", sceneRef: "s9", kind: "payoff", created_at },
  ]);
});

// In the second row the empty actual_resolve_ref still counts as given and hides s8, so no payoff
// arises. In the fourth the status is not a fulfilled one, so the target scene is ignored.
test.each([
  [{ status: "resolved", target_resolve_ref: "s8" }, ["payoff s8"]],
  [{ status: "resolved", plant_ref: "s1", target_resolve_ref: "s8", actual_resolve_ref: "" }, ["plant s1"]],
  [{ status: "partially_resolved", plant_ref: "s1", actual_resolve_ref: "s1" }, ["payoff s1"]],
  [{ status: "planted", plant_ref: "s1", target_resolve_ref: "s8" }, ["plant s1"]],
  [{ status: "pending", plant_ref: "" }, []],
])("the beats of %j are %j", (fields, beats) => {
  expect(migrate({ ...sword, ...fields }).beats.map(({ kind, sceneRef }) => `${kind} ${sceneRef}`)).toEqual(beats);
});

test("one bad entry never keeps a project from opening", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const blank = { ...sword, tags: ["", "剑"], related_asset_ids: [""], related_foreshadow_ids: [""], sourceRefs: [""] };
  const { promises } = migrate({ ...sword, id: "f0", title: "长".repeat(201) }, null, blank);
  expect(promises).toMatchObject([
    { id: "f1", tags: ["剑"], related_asset_ids: [], related_promise_ids: [], sourceRefs: [] },
  ]);
  // The two warnings come from the title of 201 characters and the null item; the entry with empty
  // list texts is kept.
  expect(warn).toHaveBeenCalledTimes(2);
  for (const damaged of [[sword], { items: sword, version: 1e300, updatedBy: "x" }, null]) {
    expect(transformForeshadowToPromise(damaged)).toEqual({ promises: [], beats: [], version: 0, updatedBy: "agent" });
  }
});
