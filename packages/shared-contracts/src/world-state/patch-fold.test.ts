/*
 * Checks that folding world patches gives a predictable state and an exact list of refusals. Fixed
 * cases go through `applyPatches` with patches from a small builder, whose defaults put them at
 * story time 1 with source "derived", so a case spells out just what differs. Two fast-check
 * properties then try generated patches: one reads back what was written at odd paths, the other
 * splits a history at a story time and folds it in two parts.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { getValueByPointer, parsePointer } from "./json-pointer";
import { applyPatches, type FoldablePatch, reduceSubject, type WorldKind } from "./patch-fold";
import type { ReducedState, WorldPatch } from "./world-records";

/**
 * The cast lets a test pass ops outside the type, such as "rename". `rest` is spread last, so it
 * overrides the default source and story time.
 */
const patch = (op: string, path: string, value?: unknown, rest: Partial<FoldablePatch> = {}) =>
  ({ op, path, value, source: "derived", storyTime: 1, ...rest }) as FoldablePatch;

test("the order of the patches in the list does not decide who wins", () => {
  const hurt = patch("replace", "/hp", 50, { source: "amendment" });
  const whole = patch("replace", "/hp", 100);
  const later = patch("increment", "/hp", 7, { storyTime: 9 });
  // Story time sorts first, and at equal time the amendment follows the derived patch: 100, then
  // 50, then 50 + 7 = 57. Were the derived patch to win, this would be 107.
  expect(applyPatches({}, [later, hurt, whole]).state).toEqual({ hp: 57 });
  expect(applyPatches({}, [later, whole, hurt]).state).toEqual({ hp: 57 });
});

test("a refused patch is reported and changes nothing", () => {
  // `huge` plus the same value again gives Infinity, which the increment has to refuse.
  const seed: ReducedState = { gold: 3, name: "沈砚", items: ["剑"], huge: Number.MAX_VALUE, bag: { a: 1 } };
  const refused: [FoldablePatch, code: string, message: string][] = [
    [patch("replace", "gold", 1), "invalid-op", 'invalid JSON Pointer path (must start with "/" or be empty): gold'],
    [patch("replace", "/items", 1), "invalid-op", "list replace requires an array value"],
    [patch("replace", "/gold"), "invalid-op", "replace requires a value"],
    [patch("replace", "", 5), "invalid-op", "replace of the whole state requires an object"],
    [patch("increment", "/silver", 1), "broken-relative", "increment lacks a base (no prior value at this path)"],
    [
      patch("increment", "/name", 1),
      "invalid-op",
      "increment requires a finite numeric base (current value is non-numeric)",
    ],
    [patch("increment", "/gold", "2"), "invalid-op", "increment requires a finite numeric value"],
    [patch("increment", "/huge", Number.MAX_VALUE), "invalid-op", "increment result is not a finite number (overflow)"],
    [
      patch("append", "/wounds", "左臂"),
      "broken-relative",
      "append lacks a base (no prior array at this path — replace with [] first)",
    ],
    [patch("append", "/bag", 1), "invalid-op", "append requires an array base (current value is not an array)"],
    [patch("remove", "/items", "剑"), "invalid-op", "remove with value requires a collection kind (got list)"],
    [patch("rename", "/gold", 1), "invalid-op", "unknown op: rename"],
  ];
  // All these patches share story time and source, so the stable sort keeps the list order and the
  // issues line up with `refused`. The closing increment shows that the fold goes on after
  // refusals: 3 + 1 = 4.
  const { state, issues } = applyPatches(seed, [...refused.map(([bad]) => bad), patch("increment", "/gold", 1)]);
  expect(issues).toEqual(refused.map(([{ path }, code, message]) => ({ path, code, message })));
  expect(state).toEqual({ ...seed, gold: 4 });
});

test("removing takes members of objects, never elements of lists", () => {
  const seed: ReducedState = { items: ["剑", { rust: 1 }], bag: { letter: "密信" } };
  // The second path ends at an object member but passes through a list, and that alone keeps it
  // from being removed. Removes that find nothing to take raise no issue.
  const untouched = [patch("remove", "/items/0"), patch("remove", "/items/1/rust"), patch("remove", "/none/deep")];
  expect(applyPatches(seed, untouched)).toEqual({ state: seed, issues: [] });
  expect(applyPatches(seed, [patch("remove", "/bag/letter")]).state).toEqual({ items: seed.items, bag: {} });
  expect(applyPatches(seed, [patch("remove", "")]).state).toEqual({});
  // The fold works on a deep copy, so the caller's seed keeps its letter.
  expect(seed.bag).toEqual({ letter: "密信" });
});

test("a collection holds each value once, whatever changed its elements before", () => {
  // Only "/tags" is declared. For "/tags/0/k" the resolver answers nothing, and the number found
  // there makes it a scalar.
  const kindResolver = (path: string): WorldKind | undefined => (path === "/tags" ? "collection" : undefined);
  // Member order does not matter for equality, so the first two appends add nothing. The replace
  // turns the first element into k = 5, after which k = 1 is new and gets added while k = 5 is a
  // duplicate. Removing an absent value is no error.
  const { state, issues } = applyPatches(
    { tags: [{ j: 2, k: 1 }, "a"] },
    [
      patch("append", "/tags", "a"),
      patch("append", "/tags", { k: 1, j: 2 }),
      patch("replace", "/tags/0/k", 5),
      patch("append", "/tags", { k: 1, j: 2 }),
      patch("append", "/tags", { k: 5, j: 2 }),
      patch("remove", "/tags", "a"),
      patch("remove", "/tags", "never there"),
    ],
    { kindResolver },
  );
  expect(issues).toEqual([]);
  expect(state).toEqual({
    tags: [
      { j: 2, k: 5 },
      { j: 2, k: 1 },
    ],
  });
});

test("a patch builds what is missing on its way", () => {
  // The text at "/mood" gives way to an object, and index 1, equal to the list's length, extends
  // it. In a pointer "~1" stands for "/" and "~0" for "~", so "~01" reads as "~1", not as "/".
  const built = applyPatches({ mood: "平静", items: ["剑"] }, [
    patch("replace", "/knows/密信", { objective: 1 }),
    patch("replace", "/mood/vad", [0, 0, 0]),
    patch("replace", "/items/1", "盾"),
    patch("replace", "/a~1b/m~01n", 1),
  ]);
  expect(built.state).toEqual({
    mood: { vad: [0, 0, 0] },
    items: ["剑", "盾"],
    knows: { 密信: { objective: 1 } },
    "a/b": { "m~1n": 1 },
  });
});

test("what is written at any path reads back there, and nothing outside the state changes", () => {
  // Awkward names on purpose: indexes with a leading zero or past the end, the empty name, an
  // escaped slash, and names that every object or array inherits or owns.
  const segment = fc.constantFrom(
    "a",
    "items",
    "0",
    "1",
    "01",
    "7",
    "-",
    "",
    "length",
    "__proto__",
    "constructor",
    "~1",
  );
  // At least one segment, because the root path takes nothing but objects and would refuse most
  // generated values.
  const path = fc.array(segment, { minLength: 1, maxLength: 4 }).map((segments) => `/${segments.join("/")}`);
  const value = fc.jsonValue({ maxDepth: 2 });
  fc.assert(
    fc.property(fc.array(fc.tuple(path, value), { maxLength: 8 }), path, value, (earlier, last, written) => {
      const seed: ReducedState = { items: ["剑", { a: 1 }] };
      // Some of these writes may be refused as well; their issues are ignored, and whatever state
      // results is the starting point.
      const before = applyPatches(
        seed,
        earlier.map(([at, any]) => patch("replace", at, any)),
      ).state;
      const { state, issues } = applyPatches(before, [patch("replace", last, written)]);
      if (issues.length === 0) expect(getValueByPointer(state, last)).toEqual(written);
      else expect(state).toEqual(before);
      // A write through "__proto__" must neither swap the state's prototype nor, as the next check
      // shows, add a member to the one shared by all objects.
      expect(Object.getPrototypeOf(state)).toBe(Object.prototype);
      expect(Object.keys(Object.prototype)).toEqual([]);
      expect(seed).toEqual({ items: ["剑", { a: 1 }] });
    }),
  );
  expect(parsePointer("")).toEqual([]);
  // Lookups must not find inherited members: a plain object does have a `constructor` through its
  // prototype.
  expect(getValueByPointer({}, "/constructor/name")).toBeUndefined();
});

test("folding on from a state gives what folding everything gives", () => {
  // Few paths and mixed value types make patches collide often, so refused ones occur on both
  // sides of the cut.
  const step = fc.record({
    op: fc.constantFrom("replace", "increment", "append", "remove"),
    path: fc.constantFrom("/a", "/b", "/b/c"),
    value: fc.option(fc.constantFrom(1, [1], { c: 1 }), { nil: undefined }),
    source: fc.constantFrom("derived", "amendment"),
    storyTime: fc.integer({ min: 0, max: 9 }),
    subjectId: fc.constant("item:sword"),
  });
  fc.assert(
    fc.property(fc.array(step), fc.integer({ min: 0, max: 9 }), (steps, cut) => {
      const patches = steps as WorldPatch[];
      // The checkpoint includes story time `cut` and the rest begins strictly after it, so each
      // patch is folded once. No story time is split, which would let a derived patch land after
      // an amendment of its own time.
      const checkpoint = reduceSubject(patches, "item:sword", cut).state;
      const rest = patches.filter((later) => later.storyTime > cut);
      expect(applyPatches(checkpoint, rest).state).toEqual(reduceSubject(patches, "item:sword").state);
    }),
  );
});
