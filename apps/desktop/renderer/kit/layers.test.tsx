// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Dialog } from "./dialog";

let root: Root;

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  root = createRoot(document.body.appendChild(document.createElement("div")));
});
// Unmounting also takes open dialogs off the list of layers, which all tests share. The first test
// ends with one still open, and it would stay in that list during the next.
afterEach(() => act(() => root.unmount()));

const pressEscape = () =>
  act(() => document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true })));

test("Escape closes the uppermost of two dialogs that know nothing of each other", async () => {
  const closed: string[] = [];
  // `onClose` only records a name, so a dialog closes here only when it is drawn again with `open`
  // false.
  const draw = (question: boolean, settings: boolean) =>
    act(() =>
      root.render(
        <>
          {/* Written first and opened last, like the question that the window's root draws. */}
          <Dialog open={question} title="问题" onClose={() => closed.push("question")} />
          <Dialog open={settings} title="设置" onClose={() => closed.push("settings")} />
        </>,
      ),
    );
  await draw(false, true);
  // The settings opened first, so the question now lies uppermost although it comes earlier in the
  // tree.
  await draw(true, true);
  await pressEscape();
  expect(closed).toEqual(["question"]);
  await draw(false, true);
  await pressEscape();
  expect(closed).toEqual(["question", "settings"]);
});

test("a dialog stays open at the second press of the double click that has opened it", async () => {
  const onClose = vi.fn();
  await act(() => root.render(<Dialog open title="设置" onClose={onClose} />));
  const beside = document.querySelector('[class*="dimmed"]');
  // `detail` is the click count that the browser reports: 2 marks the second press of a double
  // click.
  const press = (detail: number) =>
    act(() => {
      for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click"]) {
        beside?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
      }
    });
  await press(2);
  expect(onClose).not.toHaveBeenCalled();
  // The same events with a count of 1 do close it, which shows that the silence before came from
  // the count and not from presses that missed the dialog.
  await press(1);
  expect(onClose).toHaveBeenCalledOnce();
});
