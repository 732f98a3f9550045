/*
 * Compares two values, makes the resulting edits in a third and checks what comes out. A property
 * test covers the round trip on random values, and fixed examples show what happens when somebody
 * else has changed the third value in the meantime. The last two tests guard object identity and
 * the cost on long lists.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { applyEdits, carryOver, editsBetween, editsWithFormer, replacesOthers } from "./value-edits";

const item = (id: string, more: object = {}) => ({ id, name: id, ...more });

describe("for any two values", () => {
  const text = fc.constantFrom("灯", "雾", "");
  // Few texts, names and ids, so that two random values often overlap and moves and nested edits
  // come up, not just whole replacements.
  const value = fc.letrec((tie) => ({
    value: fc.oneof(
      { maxDepth: 4 },
      text,
      fc.constantFrom(null, 1),
      fc.array(text, { maxLength: 3 }),
      fc.dictionary(fc.constantFrom("a", "b", "constructor"), tie("value"), { maxKeys: 3, noNullPrototype: true }),
      fc.uniqueArray(
        fc.record({ id: fc.constantFrom("1", "2", "3", "4", "5", "6"), a: tie("value") }, { noNullPrototype: true }),
        { maxLength: 6, selector: ({ id }) => id },
      ),
    ),
  })).value;

  it("makes one of the other, by their edits or by carrying them over", () => {
    fc.assert(
      fc.property(fc.option(value, { nil: undefined }), fc.option(value, { nil: undefined }), (before, after) => {
        const stored = structuredClone(before);
        // Edits must survive JSON, which drops undefined members: a removal is told by its missing
        // `value`.
        const edits = JSON.parse(JSON.stringify(editsBetween(before, after)));
        expect(applyEdits(before, edits)).toEqual({ value: after, unfit: [] });
        // The clone says the same as `before`, so this takes the shortcut that returns `after`
        // without any edits.
        expect(carryOver(before, after, structuredClone(before))).toEqual(after);
        expect(before).toEqual(stored);
      }),
      { numRuns: 2000 },
    );
  });
});

it("keeps what two writers did in different places", () => {
  const before = {
    goal: "寻灯",
    phases: [item("1"), item("2", { notes: { hook: "雾" } }), item("3")],
    rules: ["不杀人"],
  };
  const own = {
    goal: "寻灯",
    phases: [item("3"), item("1"), item("2", { notes: { hook: "雾起" } }), item("own")],
    rules: ["不杀人", "不说谎"],
  };
  const others = {
    goal: "灭灯",
    phases: [item("others"), item("1", { name: "一" }), item("2", { notes: { hook: "雾", climax: "火" } }), item("3")],
    rules: ["不杀人"],
  };
  // Items 1 and 2 keep their order in `own`, so only 3 moves: to the front, ahead of "others".
  // `rules` has no ids and is replaced whole, which loses nothing here because the others left it
  // alone.
  expect(carryOver<object>(before, own, others)).toEqual({
    goal: "灭灯",
    phases: [
      item("3"),
      item("others"),
      item("1", { name: "一" }),
      item("2", { notes: { hook: "雾起", climax: "火" } }),
      item("own"),
    ],
    rules: ["不杀人", "不说谎"],
  });
});

it("joins what two writers put into a field that was empty", () => {
  expect(carryOver<unknown>(undefined, [item("own")], [item("others")])).toEqual([item("own"), item("others")]);
  // The empty `edges` only asks that there be a list, so it must not wipe out theirs.
  const ours = { nodes: [item("own")], edges: [] };
  const theirs = { nodes: [item("others")], edges: [item("e")] };
  expect(carryOver<unknown>(undefined, ours, theirs)).toEqual({
    nodes: [item("own"), item("others")],
    edges: [item("e")],
  });
});

it("takes back what began a field, without what others have put there since", () => {
  const own = { goal: "寻灯", nodes: [item("own")], edges: [] };
  const present = { goal: "寻灯", nodes: [item("own"), item("others")], edges: [], note: "雾" };
  // `goal` and the empty `edges` go. `nodes` loses "own" first and stays because "others" is left
  // in it; that and `note` keep the whole record from being removed.
  expect(carryOver<unknown>(own, undefined, present)).toEqual({ nodes: [item("others")], note: "雾" });
  expect(carryOver<unknown>([item("own")], undefined, [item("others")])).toEqual([item("others")]);
});

it("names the edits that do not fit, and makes the others", () => {
  const before = [item("1"), item("2"), item("3")];
  const after = [item("2"), item("1", { name: "一" }), item("new")];
  const present = [item("new", { name: "别人的" }), item("2"), item("3")];
  // Removing 3 and moving 2 to the front fit. Renaming 1 does not, as it is gone, nor does adding
  // "new", whose id is taken by an item with another name.
  const { value, unfit } = applyEdits(present, editsBetween(before, after));
  expect(value).toEqual([item("2"), item("new", { name: "别人的" })]);
  expect(unfit.map(({ path }) => path)).toEqual([[{ id: "1" }, "name"], [{ id: "new" }]]);
  expect(applyEdits("文字", [{ path: ["a"], value: 1 }]).unfit).toHaveLength(1);
});

it("leaves what no edit touches the same object", () => {
  const before = { cards: [item("1"), item("2")], notes: {} };
  const after = { ...before, cards: [item("1"), item("2", { name: "二" })] };
  // `more` makes this differ from `before`; otherwise carryOver would return `after` and no edit
  // would be made.
  const present = { ...before, more: true };
  const carried = carryOver<typeof present>(before as typeof present, after as typeof present, present);
  expect(carried.cards[0]).toBe(before.cards[0]);
  expect(carried.notes).toBe(before.notes);
});

it("looks at each item of a long list a few times, also when all of them have changed", () => {
  const SCENES = 3_000;
  let looks = 0;
  const scene = (at: number, chapter: number) => ({
    get id() {
      looks++;
      return `${at}`;
    },
    chapter,
  });
  const before = Array.from({ length: SCENES }, (_, at) => scene(at, at));
  const after = before.map((_, at) => scene(at, at + 1));
  const edits = editsWithFormer(before, after);
  expect(edits.at(-1)).toEqual({ path: [{ id: "2999" }, "chapter"], value: 3_000, former: 2_999 });
  expect(edits.some((edit) => replacesOthers(edit, before))).toBe(false);
  expect(applyEdits(before, edits).unfit).toEqual([]);
  // Searching from the start for each edit would take about 1,500 looks on average, 4.5 million in
  // all; the limit is 300,000. Resuming at the last place found keeps below it.
  expect(looks).toBeLessThan(100 * SCENES);
});
