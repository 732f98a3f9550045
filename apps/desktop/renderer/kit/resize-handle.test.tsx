// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { ResizeHandle } from "./resize-handle";

// React warns about updates inside `act` unless this global says that a test is running.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

test("reports every movement to the latest listener, by pointer and by key", () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const reports: string[] = [];
  const draw = (name: string) =>
    act(() =>
      root.render(<ResizeHandle label="宽度" size={200} onResize={(pixels) => reports.push(`${name} ${pixels}`)} />),
    );
  draw("first");
  const handle = document.querySelector<HTMLElement>('[role="separator"]')!;
  handle.setPointerCapture = vi.fn(); // jsdom has none
  const pointer = (type: string, clientX: number) =>
    handle.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, clientX, pointerId: 1 }));
  const press = (key: string, shiftKey = false) =>
    handle.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, key, shiftKey }));

  pointer("pointermove", 5);
  expect(pointer("pointerdown", 100), "no text is selected").toBe(false);
  pointer("pointermove", 130);
  // Redrawn in the middle of the drag: its listeners stay, and the next move has to reach the new
  // `onResize`.
  draw("second");
  pointer("pointermove", 120);
  pointer("lostpointercapture", 120);
  pointer("pointermove", 300);
  // From 100 to 130 is 30, from 130 to 120 is -10; the moves before the press and after the lost
  // capture add nothing. `splice(0)` also empties the list for the keys.
  expect(reports.splice(0)).toEqual(["first 30", "second -10"]);

  // `dispatchEvent` returns false where the handle prevented the default, so Enter is left alone.
  expect([press("ArrowRight"), press("ArrowLeft", true), press("Enter")]).toEqual([false, false, true]);
  expect(reports).toEqual(["second 4", "second -16"]);
  act(() => root.unmount());
});
