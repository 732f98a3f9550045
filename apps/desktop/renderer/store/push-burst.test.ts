/*
 * Checks with fake timers that pushes are gathered in a fixed window, and that hiding the page or
 * cancelling discards them.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createPushBurst, PUSH_BURST_MS } from "./push-burst";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("reloads at a fixed time after the first push, however many follow, and only for a page that is shown", () => {
  let isShown = true;
  const reloads: (readonly number[])[] = [];
  const burst = createPushBurst<number>({ isShown: () => isShown, reload: (pushes) => reloads.push(pushes) });

  // Pushes come at 0, 50, 100 and 150 ms. The window closes at 150, just before the fourth, which
  // opens another.
  for (let push = 1; push <= 4; push++) {
    burst.add(push);
    vi.advanceTimersByTime(PUSH_BURST_MS / 3);
  }
  expect(reloads).toEqual([[1, 2, 3]]);
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect(reloads).toEqual([[1, 2, 3], [4]]);

  // 5 is dropped when the timer fires on a hidden page, 6 is never gathered, and 7 is cancelled.
  burst.add(5);
  isShown = false;
  burst.add(6);
  vi.advanceTimersByTime(PUSH_BURST_MS);
  isShown = true;
  burst.add(7);
  burst.cancel();
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect(reloads).toHaveLength(2);
});
