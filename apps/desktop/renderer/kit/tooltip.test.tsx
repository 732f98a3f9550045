// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Tooltip } from "./tooltip";

let root: Root;

// The flag lets React accept `act` here; the fake clock must be in place before a tooltip sets its
// timer.
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  root = createRoot(document.body.appendChild(document.createElement("div")));
});

// Unmounting comes first, so that the tooltip clears its timer on the same fake clock that set it.
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

/**
 * Searches the whole document, since the label is rendered into the body and not beside its
 * anchor.
 */
const bubble = () => document.querySelector('[role="tooltip"]')?.textContent;
// React hears the pointer's arrival and leaving as pointerover and pointerout.
const point = (type: "pointerover" | "pointerout") =>
  act(() => document.querySelector("button")?.dispatchEvent(new PointerEvent(type, { bubbles: true })));
const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));

test("shows after the pointer has rested, and goes with it", () => {
  const onPointerEnter = vi.fn();
  act(() =>
    root.render(
      <Tooltip label="工作台">
        <button type="button" onPointerEnter={onPointerEnter} />
      </Tooltip>,
    ),
  );
  point("pointerover");
  expect(onPointerEnter, "the anchor's own handler").toHaveBeenCalledOnce();
  // 300 ms is short of the default 380; the 500 ms after leaving would pass it if the timer still
  // ran.
  wait(300);
  point("pointerout");
  wait(500);
  expect(bubble(), "left too early").toBeUndefined();

  point("pointerover");
  // 379 + 1 meets the default delay exactly.
  wait(379);
  expect(bubble()).toBeUndefined();
  wait(1);
  expect(bubble()).toBe("工作台");
  point("pointerout");
  expect(bubble()).toBeUndefined();
});

test("shows what is no single element as it is", () => {
  act(() => root.render(<Tooltip label="工作台">只是文字</Tooltip>));
  expect(document.body.textContent).toBe("只是文字");
});
