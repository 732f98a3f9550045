import { expect, it, onTestFinished, vi } from "vitest";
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
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { acquire } = createHostSpacing(60);
  const start = performance.now();
  const calls: [host: string, after: number][] = [];
  for (const host of ["a", "a", "b", "a"]) {
    void acquire(host).then(() => calls.push([host, performance.now() - start]));
  }
  await vi.advanceTimersByTimeAsync(1000);
  expect(calls).toEqual([
    ["a", 0],
    ["b", 0],
    ["a", 60],
    ["a", 120],
  ]);
});
