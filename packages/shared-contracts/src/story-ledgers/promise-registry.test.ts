/*
 * Runs batches of actions against a stored registry of promises and beats and checks what comes
 * back: ids, statuses, the fields that survive, and the stage read from the beats. Registry and
 * actions both pass through their schemas first, so the defaults filled in there are part of the
 * expected results. Several tests feed the registry that one batch returned into the next, which
 * shows how a status moves as beats come and go.
 */
import { expect, test } from "vitest";
import { applyPromiseActions } from "./apply-promise-actions";
import { derivePromiseStage } from "./promise-progress";
import {
  type PromiseRegistry,
  promiseActionSchema,
  promiseEntrySchema,
  promiseRegistrySchema,
} from "./promise-records";

const debt = { id: "p1", title: "断剑", summary: "断剑的另一半在谁手里" };

/** Runs the actions as a tool call would send them. */
function apply(stored: object, ...actions: object[]): PromiseRegistry {
  // Parsing the registry on every call lets a test pass a bare literal or an earlier result alike.
  // A malformed action throws here, before any action is applied.
  return applyPromiseActions(
    promiseRegistrySchema.parse(stored),
    actions.map((action) => promiseActionSchema.parse(action)),
  );
}

test("a promise planted with its first beat is fulfilled by a payoff and opens again without it", () => {
  const planted = apply(
    {},
    { type: "add_promise", promise: debt, firstBeat: { promiseId: "other", sceneRef: "s1", kind: "plant" } },
  );
  // The beat names the promise "other" but ends up under p1, the promise it was added with. It
  // brought no id, so it gets one from promise and scene: p1 and s1 give "p1::s1".
  expect(planted.beats).toEqual([{ id: "p1::s1", promiseId: "p1", sceneRef: "s1", kind: "plant" }]);
  expect(planted.promises).toMatchObject([
    { status: "open", importance: 0.5, autoFulfill: true, source_type: "emergent" },
  ]);

  const paid = apply(planted, { type: "add_beat", beat: { promiseId: "p1", sceneRef: "s9", kind: "payoff" } });
  expect(paid.promises[0]?.status).toBe("fulfilled");
  // The second batch must leave the registry it started from as it was.
  expect(planted.promises[0]?.status).toBe("open");
  // The id "p1::s9" was derived when the payoff was added. With that beat gone only the plant is
  // left, so the fulfilment is withdrawn.
  expect(apply(paid, { type: "remove_beat", beatId: "p1::s9" }).promises[0]?.status).toBe("open");
});

test("writing to a stored promise keeps everything the write does not name", () => {
  const stored = {
    promises: [{ ...debt, tags: ["剑"], importance: 0.9, notes: "别太早" }],
    version: 4,
    updatedBy: "user",
  };
  // The write names only id, title, summary and status. Importance must stay 0.9 rather than fall
  // back to the default 0.5.
  const abandoned = apply(stored, { type: "add_promise", promise: { ...debt, status: "abandoned" } });
  expect(abandoned).toMatchObject({
    promises: [{ status: "abandoned", tags: ["剑"], importance: 0.9, notes: "别太早" }],
    version: 4,
    updatedBy: "user",
  });
  // A payoff fulfils an open promise, but an abandoned one keeps its status even when a payoff
  // arrives.
  const paid = apply(abandoned, { type: "add_beat", beat: { promiseId: "p1", sceneRef: "s9", kind: "payoff" } });
  expect(paid.promises[0]?.status).toBe("abandoned");
});

test("a second beat for the same scene takes the place and the id of the first", () => {
  // The third beat matches the first by promise and scene, not by id. It is swapped in whole at
  // the first position: "own" gives way to "p1::s3", and the note of the first beat is lost.
  const twice = apply(
    { promises: [debt] },
    { type: "add_beat", beat: { promiseId: "p1", sceneRef: "s3", kind: "plant", note: "只露剑柄" } },
    { type: "add_beat", beat: { promiseId: "p1", sceneRef: "s4", kind: "advance" } },
    { type: "add_beat", beat: { id: "own", promiseId: "p1", sceneRef: "s3", kind: "payoff" } },
  );
  expect(twice.beats).toEqual([
    { id: "p1::s3", promiseId: "p1", sceneRef: "s3", kind: "payoff" },
    { id: "p1::s4", promiseId: "p1", sceneRef: "s4", kind: "advance" },
  ]);
});

test("a beat can be corrected but not moved, and goes with its promise", () => {
  const stored = { beats: [{ id: "b1", promiseId: "p1", sceneRef: "s1", kind: "plant", note: "旧" }] };
  // The patch asks for scene s2 as well, yet only the kind changes. The scene stays s1, and the
  // note that the patch leaves out is kept.
  const corrected = apply(stored, { type: "update_beat", beatId: "b1", patch: { kind: "advance", sceneRef: "s2" } });
  expect(corrected.beats).toEqual([{ id: "b1", promiseId: "p1", sceneRef: "s1", kind: "advance", note: "旧" }]);
  // An unknown beat id changes nothing and raises no error.
  expect(apply(stored, { type: "update_beat", beatId: "none", patch: { note: "新" } }).beats).toEqual(stored.beats);
  expect(apply(stored, { type: "remove_promise", promiseId: "p1" }).beats).toEqual([]);
});

test.each([
  ["a fulfilment without a payoff is taken back", { status: "fulfilled" }, [], "open"],
  [
    "a migrated fulfilment needs no payoff",
    { status: "fulfilled", source_type: "migrated_foreshadow" },
    [],
    "fulfilled",
  ],
  ["a thread that goes on stays open after a milestone", { autoFulfill: false }, ["payoff"], "open"],
])("any batch settles the stored status: %s", (_, fields, kinds, status) => {
  // The kind doubles as id and scene, which keeps the beats of a row distinct.
  const beats = kinds.map((kind) => ({ id: kind, promiseId: "p1", sceneRef: kind, kind }));
  // The batch is empty, so a wrong stored status is settled even when no action touches the
  // promise.
  expect(apply({ promises: [{ ...debt, ...fields }], beats }).promises[0]?.status).toBe(status);
});

test("the stage follows the furthest beat of the promise itself", () => {
  const promise = promiseEntrySchema.parse(debt);
  const stageAfter = (promiseId: string, ...kinds: ("plant" | "setback" | "payoff")[]) =>
    derivePromiseStage(
      promise,
      kinds.map((kind) => ({ id: kind, promiseId, sceneRef: kind, kind })),
    );
  expect(stageAfter("p1", "plant")).toBe("planted");
  // The setback is listed before the plant and still decides the stage, so the order of the list
  // does not matter.
  expect(stageAfter("p1", "setback", "plant")).toBe("echoed");
  expect(stageAfter("p1", "payoff", "plant")).toBe("paid_off");
  expect(stageAfter("p2", "payoff")).toBe("unplanted");
});
