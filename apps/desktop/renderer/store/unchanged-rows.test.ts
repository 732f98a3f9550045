/*
 * Checks object identity as well as content, since equal copies would not show that a row was
 * kept.
 */
import { expect, it } from "vitest";
import { keepUnchangedRows } from "./unchanged-rows";

it("keeps the objects of unchanged rows, also when they move, and the list when nothing changed", () => {
  const before = [
    { id: "a", tags: ["甲"] },
    { id: "b", tags: [] },
  ];
  const idOf = ({ id }: { id: string }) => id;
  // The clone equals the old row but is another object, so `toBe` below passes only if the old one
  // was returned.
  const now = keepUnchangedRows(
    before,
    [{ id: "b", tags: ["乙"] }, structuredClone(before[0] ?? { id: "", tags: [] })],
    idOf,
  );
  expect(now).toEqual([{ id: "b", tags: ["乙"] }, before[0]]);
  expect(now[1]).toBe(before[0]);
  expect(keepUnchangedRows(now, structuredClone(now), idOf)).toBe(now);
});
