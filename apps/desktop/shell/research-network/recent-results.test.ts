import { expect, it } from "vitest";
import { createHostSpacing } from "./host-spacing";
import { createRecentResults } from "./recent-results";

it("keeps the results used last, each until its time is over", () => {
  let now = 0;
  const recent = createRecentResults<string>(100, 2, () => now);
  recent.set("a", "甲");
  recent.set("b", "乙");
  now = 99;
  expect(recent.get("a")).toBe("甲");
  recent.set("c", "丙");
  expect(["a", "b", "c"].map(recent.get)).toEqual(["甲", undefined, "丙"]);
  now = 100;
  expect(recent.get("a")).toBeUndefined();
});

it("keeps calls to one host apart, also those of callers who wait together", async () => {
  const { acquire } = createHostSpacing(60);
  const start = performance.now();
  const call = (host: string) => acquire(host).then(() => performance.now() - start);
  const other = call("b");
  // Of those who wait, any may be the next.
  const sameHost = await Promise.all(["a", "a", "a"].map(call));
  const [first = 0, second = 0, third = 0] = sameHost.sort((one, another) => one - another);
  expect(second - first).toBeGreaterThanOrEqual(55);
  expect(third - second).toBeGreaterThanOrEqual(55);
  expect(await other).toBeLessThan(second);
});
