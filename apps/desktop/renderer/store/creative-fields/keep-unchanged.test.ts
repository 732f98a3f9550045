/*
 * Random pairs of JSON values check both sides of `keepUnchanged`: the result equals the new
 * value, and a mere copy of the old value gives back the old object itself.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { keepUnchanged } from "./keep-unchanged";

it("says what the new value says, with the old objects wherever nothing changed", () => {
  fc.assert(
    fc.property(fc.jsonValue(), fc.jsonValue(), (previous, next) => {
      expect(keepUnchanged(previous, next)).toEqual(next);
      expect(keepUnchanged(previous, structuredClone(previous))).toBe(previous);
    }),
  );
  // JSON has no undefined, so only this example shows that an undefined `age` says the same as
  // none.
  const cards = { cards: [{ id: "a", age: undefined }, { id: "b" }] };
  const kept = keepUnchanged(cards, { cards: [{ id: "a" }, { id: "b", name: "林晚" }] }) as typeof cards;
  expect(kept.cards[0]).toBe(cards.cards[0]);
  expect(kept.cards[1]).toEqual({ id: "b", name: "林晚" });
});
