/*
 * Tests the line diff by examples and by random texts, then the pairing of removed with added
 * rows. The examples compare rows in a short notation, while the random texts check that either
 * side can be rebuilt from the diff.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { computeDiff, pairChangedLines } from "./line-diff";

/** "-A" removed, "+B" added, " C" on both sides. */
function rows(before: string, after: string): string[] {
  return computeDiff(before, after).map(({ type, left, right }) =>
    type === "same" ? ` ${left}` : type === "remove" ? `-${left}` : `+${right}`,
  );
}

describe("the line diff", () => {
  // An empty text still splits into one empty line, hence the single row for two of them. In the
  // last case A is 10 lines ahead and the search ends at 9, so both sides advance one line at a
  // time.
  test.each([
    ["a removed line", "A\nB\nC", "B\nC", ["-A", " B", " C"]],
    ["an added line", "A\nB", "X\nA\nB", ["+X", " A", " B"]],
    ["two empty texts", "", "", [" "]],
    ["a new text", "", "A\nB", ["-", "+A", "+B"]],
    ["at the same distance the removal", "A\nB", "B\nA", ["-A", " B", "+A"]],
    [
      "a match out of reach",
      "A\nB",
      "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\nA\nB",
      ["-A", "+1", "-B", "+2", "+3", "+4", "+5", "+6", "+7", "+8", "+9", "+10", "+A", "+B"],
    ],
  ])("shows %s", (_case, before, after, expected) => {
    expect(rows(before, after)).toEqual(expected);
  });

  test("holds both texts whole, with their line numbers", () => {
    // So few different lines make repeats and chance matches frequent.
    const text = fc.array(fc.constantFrom("A", "B", "C", "")).map((lines) => lines.join("\n"));
    fc.assert(
      fc.property(text, text, (before, after) => {
        const diff = computeDiff(before, after);
        const left = diff.filter(({ type }) => type !== "add");
        const right = diff.filter(({ type }) => type !== "remove");
        expect(left.map((row) => row.left).join("\n")).toBe(before);
        expect(right.map((row) => row.right).join("\n")).toBe(after);
        expect(left.map((row) => row.lineLeft)).toEqual(left.map((_, at) => at + 1));
        expect(right.map((row) => row.lineRight)).toEqual(right.map((_, at) => at + 1));
      }),
    );
  });

  test("pairs changed lines in order; surplus ones stay alone", () => {
    const diff = computeDiff("same\na\nb\nc\nsame too", "same\nA\nB\nsame too");
    const { left, right } = pairChangedLines(diff);
    const paired = diff.flatMap((row, at) => {
      const other = left.get(at) ?? right.get(at);
      return other === undefined ? [] : [`${row.left || row.right}~${other}`];
    });
    // The rows alternate as a, A, b, B, so each run is one row long. c is removed with no added
    // row behind it.
    expect(paired).toEqual(["a~A", "A~a", "b~B", "B~b"]);
    // The unchanged b stands between the removed a and the added c, which keeps them apart.
    expect(pairChangedLines(computeDiff("a\nb", "b\nc"))).toEqual({ left: new Map(), right: new Map() });

    const inRuns = ["-1", "-2", "-3", "+x", "+y"].map((row) => ({
      type: row[0] === "-" ? ("remove" as const) : ("add" as const),
      lineLeft: 0,
      lineRight: 0,
      left: row[0] === "-" ? row[1]! : "",
      right: row[0] === "+" ? row[1]! : "",
    }));
    // Three removed and two added rows make min(3, 2) = 2 pairs, keyed by row index; row 2 stays
    // alone.
    expect([...pairChangedLines(inRuns).left]).toEqual([
      [0, "x"],
      [1, "y"],
    ]);
  });
});
