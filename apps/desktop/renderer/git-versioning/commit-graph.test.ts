/*
 * Checks the columns and lines of the commit graph, with both the history and the drawn rows
 * written as short strings.
 */
import { expect, it } from "vitest";
import { computeGraph } from "./commit-graph";

/** Each row as "column: lines", a merge written as "from>to", and where a branch begins as "from^". */
function drawn(history: string): string[] {
  // "m<b+x" is the commit m with the parents b and x. For "a" alone, the filter drops the empty
  // string, which leaves no parents.
  const commits = history.split(" ").map((entry) => {
    const [oid = "", parents = ""] = entry.split("<");
    return { oid, parents: parents.split("+").filter(Boolean), message: oid, author: "", timestamp: 0 };
  });
  return computeGraph(commits).map(({ commit, col, lines }) => {
    const signs = { straight: "", merge: `>${col}`, fork: "^" };
    // A merge line from column 1 to a commit in column 0 reads "1>0".
    const paths = lines.map(({ fromCol, type }) => `${fromCol}${signs[type]}`);
    return `${commit.oid}${col}: ${paths.join(" ")}`;
  });
}

it.each([
  ["one branch", "c<b b<a a", ["c0: 0", "b0: 0", "a0: "]],
  ["two branches from one version", "d<a c<a a<r r", ["d0: 0", "c1: 1 0", "a0: 1^ 0", "r0: "]],
  ["a branch that was taken in", "m<b+x x<a b<a a", ["m0: 0 1>0 1", "x1: 1 0", "b0: 0 1", "a0: 1^"]],
  ["a column that became free", "b a y<x x", ["b0: ", "a0: ", "y0: 0", "x0: "]],
])("draws %s", (_name, history, rows) => {
  expect(drawn(history)).toEqual(rows);
});
