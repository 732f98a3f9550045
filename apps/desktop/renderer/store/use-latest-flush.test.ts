/*
 * Checks on a fake clock when a held text is written, and that it is written once. All tests share
 * one flush and one list of written texts, so each must leave nothing held.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { flushPendingEditorContent, registerEditorContentFlush } from "./file-tabs/editor-flush";
import { runProjectResets } from "./project-reset";
import { createLatestFlush } from "./use-latest-flush";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const written: string[] = [];
const text = createLatestFlush<string>((value) => written.push(value));
/**
 * Empties the list as it reads it, so each check sees only what is new.
 */
const taken = () => written.splice(0);

it("writes the latest text once: after a pause, on request, or with everything else that is saved", () => {
  text.hold("雨");
  vi.advanceTimersByTime(499);
  // Restarts the pause: 998 ms have passed after the next step, yet nothing is due.
  text.hold("雨停了");
  vi.advanceTimersByTime(499);
  expect(taken()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(taken()).toEqual(["雨停了"]);

  text.hold("灯灭了");
  text.flush();
  text.flush();
  text.hold("天亮了");
  flushPendingEditorContent();
  vi.runAllTimers();
  expect(taken()).toEqual(["灯灭了", "天亮了"]);
});

it("writes at the latest five seconds after the first key, however the author types on", () => {
  for (let key = 1; key <= 26; key++) {
    text.hold("雨".repeat(key));
    vi.advanceTimersByTime(200);
  }
  // Key 25 comes at 4800 ms and may wait only 200 more, so 25 characters are written at 5000. Key
  // 26 begins a new wait.
  expect(taken()).toEqual(["雨".repeat(25)]);
  text.flush();
  taken();
});

it("includes what an editor hands over only during that save", () => {
  text.hold("旧");
  const unregister = registerEditorContentFlush(() => text.hold("编辑器里的字"));
  flushPendingEditorContent();
  unregister();
  expect(taken()).toEqual(["旧", "编辑器里的字"]);
});

it("never writes into the next project", () => {
  text.hold("长夜");
  runProjectResets();
  vi.runAllTimers();
  text.flush();
  expect(taken()).toEqual([]);
});
