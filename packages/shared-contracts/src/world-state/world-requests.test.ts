/*
 * Checks the limits that the snapshot and slice requests put on their input.
 */
import { expect, test } from "vitest";
import { buildWorldSnapshotRequestSchema, queryWorldSliceRequestSchema } from "./world-requests";

test("a snapshot is cut at one story time or at several, never both", () => {
  expect(buildWorldSnapshotRequestSchema.parse({})).toEqual({});
  // Story time 0 counts as given, so the clash is still noticed.
  expect(buildWorldSnapshotRequestSchema.safeParse({ ats: [0], at: 0 }).error?.issues[0]?.message).toBe(
    "ats 与 at 互斥（二选一；都缺省 = 取最新）",
  );
  // Story times 0 to 32 are 33 cuts, one too many; without the first, exactly 32 remain.
  const cuts = Array.from({ length: 33 }, (_, at) => at);
  expect(buildWorldSnapshotRequestSchema.safeParse({ ats: cuts }).success).toBe(false);
  expect(buildWorldSnapshotRequestSchema.safeParse({ ats: cuts.slice(1) }).success).toBe(true);
});

test("a misspelt axis is refused instead of answered with nothing", () => {
  expect(queryWorldSliceRequestSchema.safeParse({ axis: "cognitve" }).success).toBe(false);
});
