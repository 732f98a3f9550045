import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { followChangeCount } from "./change-count";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const HALF_MINUTE_MS = 30_000;

it("asks once at a time, and an answer from before a version was saved no longer counts", async () => {
  const answers: ((count: number) => void)[] = [];
  const shown: number[] = [];
  const desktop = {
    gitIsRepo: async () => true,
    gitStatusCount: () => new Promise<number>((resolve) => answers.push(resolve)),
  };
  const { versionSaved, stop } = followChangeCount(desktop, "/长夜", (count) => shown.push(count));
  await vi.advanceTimersByTimeAsync(3 * HALF_MINUTE_MS);
  expect(answers).toHaveLength(1);
  answers[0]?.(7);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  versionSaved();
  answers[1]?.(7);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  stop();
  answers[2]?.(2);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  expect(shown).toEqual([0, 7, 0]);
  expect(answers).toHaveLength(3);
});

it("goes on after a question that failed, and never counts outside a repository", async () => {
  const shown: number[] = [];
  vi.spyOn(console, "warn").mockReturnValue(undefined);
  const gitStatusCount = vi
    .fn()
    .mockResolvedValueOnce(3)
    .mockRejectedValueOnce(new Error("locked"))
    .mockResolvedValue(4);
  const follow = (isRepository: boolean) =>
    followChangeCount({ gitIsRepo: async () => isRepository, gitStatusCount }, "/长夜", (count) => shown.push(count));
  const { stop } = follow(true);
  await vi.advanceTimersByTimeAsync(2 * HALF_MINUTE_MS);
  expect(shown).toEqual([0, 3, 4]);
  stop();
  gitStatusCount.mockClear();
  follow(false);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  expect(gitStatusCount).not.toHaveBeenCalled();
});
