/*
 * Checks the fold of one subject's patches into a snapshot, and the arrangement of the same
 * patches into blocks. Both tests share seven patches over times 1 to 4, so an expected value in
 * one can be followed through the other. The ids a to g make block strings such as "3ef" readable:
 * time 3, patches e and f.
 */
import type { WorldPatch } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import type { AxisOn } from "./axes";
import { arrangeHistory, countAxes, snapshotAt } from "./subject-history";

const subjectId = "character:shen";
const patch = (id: string, storyTime: number, path: string, change: Partial<WorldPatch>): WorldPatch => ({
  id,
  storyTime,
  path,
  sliceId: "s",
  subjectId,
  op: "replace",
  axis: "physical",
  source: "derived",
  ...change,
});
/**
 * In a JSON pointer ~1 stands for a slash, so /a~1b is the single key a/b. Patch d cannot be
 * applied, as it removes by value from a list.
 */
const patches = [
  patch("a", 1, "/a~1b/c", { value: 1 }),
  patch("b", 1, "/list", { value: ["灯"], axis: "cognitive" }),
  patch("c", 2, "/list", { op: "append", value: "灯", axis: "cognitive" }),
  patch("d", 2, "/list", { op: "remove", value: "灯", axis: "cognitive" }),
  patch("e", 3, "/a~1b", { value: { c: 2 } }),
  patch("f", 3, "/gone", { value: 1 }),
  patch("g", 4, "/gone", { op: "remove" }),
];
const axisOn: AxisOn = { physical: true, cognitive: true, emotional: true, relational: true, factional: true };

it("folds the state at any moment, an entry for each place in the order of its first change", () => {
  const entriesAt = (asOfT: number | null) =>
    snapshotAt(patches, subjectId, asOfT).entries.map(({ pointer, value }) => [pointer, value]);
  // The first place reads 2 because e replaced its parent; /gone was removed at 4 and yields no
  // entry.
  expect(entriesAt(null)).toEqual([
    ["/a~1b/c", 2],
    ["/list", ["灯", "灯"]],
    ["/a~1b", { c: 2 }],
  ]);
  expect(entriesAt(1)).toEqual([
    ["/a~1b/c", 1],
    ["/list", ["灯"]],
  ]);
  expect(entriesAt(0)).toEqual([]);
  const message = "remove with value requires a collection kind (got list)";
  expect([...snapshotAt(patches, subjectId, null).issues.values()]).toMatchObject([{ path: "/list", message }]);
});

it("shows the newest moment first, and counts what lies behind the replay point whatever the path", () => {
  const arranged = (filter: Partial<Parameters<typeof arrangeHistory>[2]>) => {
    const history = arrangeHistory(patches, [], { axisOn, pathFilter: null, asOfT: null, ...filter });
    return {
      ...history,
      blocks: history.blocks.map(({ t, patches }) => `${t}${patches.map(({ id }) => id).join("")}`),
    };
  };
  expect(arranged({}).blocks).toEqual(["4g", "3ef", "2cd", "1ab"]);
  expect(arranged({ pathFilter: "/a~1b" }).blocks).toEqual(["3e", "1a"]);
  // The five later ones are c to g, none of which the path filter lets through.
  expect(arranged({ pathFilter: "/a~1b/c", asOfT: 1 })).toMatchObject({ blocks: ["1a"], laterCount: 5 });
  // Without b, c and d, the patches a, e, f and g all lie after 0: none shows, yet hasVisible
  // holds.
  expect(arranged({ axisOn: { ...axisOn, cognitive: false }, asOfT: 0 })).toEqual({
    blocks: [],
    laterCount: 4,
    hasVisible: true,
  });
  expect(countAxes(patches)).toMatchObject({ physical: 4, cognitive: 3, emotional: 0 });
});
