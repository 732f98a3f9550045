// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { InlineName } from "./inline-name";

// React expects this flag where `act` is used, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

test("a name is confirmed once, and never by a key of the input method", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  let answer = (_isTaken: boolean): void => undefined;
  const onConfirm = vi.fn(
    () =>
      new Promise<boolean>((resolve) => {
        // The answer is held back, so that the test can act while a name is still on its way.
        answer = resolve;
      }),
  );
  const onClose = vi.fn();
  await act(async () =>
    root.render(<InlineName aria-label="name" name="旧.md" onConfirm={onConfirm} onClose={onClose} />),
  );
  const input = document.querySelector("input") as HTMLInputElement;
  const press = (key: string, composing = false) =>
    act(async () => {
      // The event must bubble, since React listens at the root and not on the input.
      input.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, isComposing: composing }));
    });

  input.value = " 新.md ";
  await press("Enter", true);
  await press("Escape", true);
  expect([onConfirm.mock.calls.length, onClose.mock.calls.length]).toEqual([0, 0]);

  // Leaving the field while the first answer is pending must not confirm again. The one call gets
  // the trimmed name.
  await press("Enter");
  await act(async () => input.blur());
  expect(onConfirm.mock.calls).toEqual([["新.md"]]);
  await act(async () => answer(false));
  expect(onClose).not.toHaveBeenCalled();

  // The refusal has made the field ready again, so this Enter asks a second time.
  await press("Enter");
  await act(async () => answer(true));
  expect([onConfirm.mock.calls.length, onClose.mock.calls.length]).toEqual([2, 1]);
  act(() => root.unmount());
});
