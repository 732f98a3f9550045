/*
 * Checks how rows of free details turn back into a record: which values keep their kind, which of
 * equal keys wins, and what a cleared key does.
 */
import { expect, test } from "vitest";
import { type DetailsRow, detailsOf, detailsRows, isDuplicate, withSavedKeys } from "./details-rows";

/**
 * A number, a text, a list and null, since each must come back as it was while its row is
 * untouched.
 */
const stored = { 台阶: 3, 习惯: "先数台阶", 潮汐: [{ 涨: 6 }], 空: null };
const changed = (rows: DetailsRow[], at: number, change: Partial<DetailsRow>) =>
  rows.map((row, index) => (index === at ? { ...row, ...change } : row));

test("only an edited value becomes a text, and a cleared key keeps its entry", () => {
  const rows = detailsRows(stored);
  expect(detailsOf(rows)).toEqual(stored);
  // The 3 becomes the text "4" because it was edited, while the blank key falls back on the one it
  // was stored under.
  expect(detailsOf(changed(changed(rows, 0, { text: "4" }), 1, { key: " " }))).toEqual({ ...stored, 台阶: "4" });
});

test("of equal keys the first row counts, until it is deleted", () => {
  const rows = [...detailsRows({ a: "1", b: "2" }), { id: 2, key: " a ", text: "3" }, { id: 3, key: "", text: "4" }];
  expect(rows.map((_, at) => isDuplicate(rows, at))).toEqual([false, false, true, false]);
  // The last row has neither a key nor a stored one, so it is left out without being a duplicate.
  expect(detailsOf(rows)).toEqual({ a: "1", b: "2" });
  expect(detailsOf(rows.slice(1))).toEqual({ b: "2", a: "3" });
});

test("a row that the author added keeps its entry too, once it is stored", () => {
  // Plain assignment to `__proto__` would set the prototype instead of an entry, so the record
  // must be built in a way that keeps this key.
  const added = withSavedKeys([{ id: 0, key: "__proto__ ", text: "x" }]);
  const cleared = detailsOf(changed(added, 0, { key: "" }));
  expect(Object.entries(cleared)).toEqual([["__proto__", "x"]]);
});
