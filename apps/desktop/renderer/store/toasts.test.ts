/*
 * Follows the toast store on a fake clock: which messages are visible, which one makes room, and
 * when each goes. The store is shared by the tests, so each one ends with its toasts gone.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useToastStore } from "./toasts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const { showToast, dismissToast } = useToastStore.getState();
const shown = () => useToastStore.getState().toasts.map(({ message }) => message);

it("shows the three newest messages, each for the time of its kind or its own", () => {
  showToast("已保存", "success");
  showToast("提示");
  showToast("章节元数据保存失败", "error", 7000);
  showToast("注意", "warning");
  expect(shown()).toEqual(["提示", "章节元数据保存失败", "注意"]);
  vi.advanceTimersByTime(3000);
  expect(shown()).toEqual(["章节元数据保存失败", "注意"]);
  // At 6999 ms the warning has passed its 4000 ms, while the error has 1 ms left of its own 7000.
  vi.advanceTimersByTime(3999);
  expect(shown()).toEqual(["章节元数据保存失败"]);
  dismissToast(useToastStore.getState().toasts[0]?.id ?? "");
  expect(shown()).toEqual([]);
  vi.advanceTimersByTime(1);
});

it("keeps an offer while other messages come and go", () => {
  const putBack = { label: "放回去", onClick: () => undefined };
  showToast("另一个程序换掉了计划", "warning", 60_000, putBack);
  for (const message of ["一", "二", "三", "四"]) showToast(message);
  expect(shown()).toEqual(["另一个程序换掉了计划", "三", "四"]);
  for (const message of ["甲", "乙", "丙"]) showToast(message, "warning", 8000, putBack);
  // 甲 and 乙 push out 三 and 四. With only offers left, 丙 pushes out the oldest.
  expect(shown()).toEqual(["甲", "乙", "丙"]);
  vi.advanceTimersByTime(60_000);
});
