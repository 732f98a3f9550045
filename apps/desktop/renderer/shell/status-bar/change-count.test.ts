/*
 * Tests the polling of the change count with fake timers and a desktop of a few functions. Answers
 * are either held back and released by hand, or queued in advance, which makes the order of
 * question, change and answer exact.
 */
import type { ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { followChangeCount } from "./change-count";

/**
 * The listener now subscribed; undefined again once it has been released, which shows that
 * stopping unsubscribes.
 */
let hear: ((event: ToolEvent) => void) | undefined;

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const HALF_MINUTE_MS = 30_000;
const onToolEvent = (listener: (event: ToolEvent) => void) => {
  hear = listener;
  return () => {
    hear = undefined;
  };
};

it("asks once at a time, and anew when the versions change", async () => {
  const answers: ((count: number) => void)[] = [];
  const shown: number[] = [];
  const gitStatusCount = () => new Promise<number>((resolve) => answers.push(resolve));
  const desktop = { gitIsRepo: async () => true, gitStatusCount, onToolEvent };
  const stop = followChangeCount(desktop, "/长夜", (count) => shown.push(count));
  await vi.advanceTimersByTimeAsync(3 * HALF_MINUTE_MS);
  // Three intervals have passed, but the next timer is set only after an answer, so there is still
  // one question.
  expect(answers).toHaveLength(1);
  hear?.({ type: "git:changed" });
  // The 7 was asked for before the change, so it is dropped and a second question follows at once.
  answers[0]?.(7);
  await vi.advanceTimersByTimeAsync(0);
  answers[1]?.(2);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toEqual([0, 2]);
  hear?.({ type: "git:changed" });
  await vi.advanceTimersByTimeAsync(0);
  stop();
  answers[2]?.(9);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  // The 9 arrives after the stop: it is not shown, and no fourth question follows.
  expect([shown, answers.length, hear]).toEqual([[0, 2], 3, undefined]);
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
    followChangeCount({ gitIsRepo: async () => isRepository, gitStatusCount, onToolEvent }, "/长夜", (count) =>
      shown.push(count),
    );
  const stop = follow(true);
  await vi.advanceTimersByTimeAsync(2 * HALF_MINUTE_MS);
  // 0 is shown at the start and 3 at once; the question after half a minute fails and shows
  // nothing, and the one after a full minute gives 4.
  expect(shown).toEqual([0, 3, 4]);
  stop();
  // Forgets the calls counted so far, so that the last check covers only the folder outside a
  // repository.
  gitStatusCount.mockClear();
  follow(false);
  await vi.advanceTimersByTimeAsync(HALF_MINUTE_MS);
  expect(gitStatusCount).not.toHaveBeenCalled();
});
