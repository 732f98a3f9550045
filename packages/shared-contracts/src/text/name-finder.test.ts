/*
 * Compares the finder with a plain search on random texts, then checks a search made in two
 * portions.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { createNameFinder } from "./name-finder";

const text = fc.string({ unit: fc.constantFrom("萧", "炎", "薰", "儿"), maxLength: 30 });

test("finds the names that a search for each alone would find", () => {
  fc.assert(
    fc.property(fc.array(text), text, (names, novel) => {
      // Every text includes the empty string, but the finder skips it.
      const held = names.filter((name) => name !== "" && novel.includes(name));
      expect(createNameFinder(names)(novel)).toEqual(new Set(held));
    }),
  );
});

test("misses no name on the edge of two portions", () => {
  const findNames = createNameFinder(["萧炎", "药老"]);
  // "萧炎" begins at 1, inside the first portion, and ends beyond it.
  expect([...findNames("见萧炎与药老", 0, 2), ...findNames("见萧炎与药老", 2)]).toEqual(["萧炎", "药老"]);
});
