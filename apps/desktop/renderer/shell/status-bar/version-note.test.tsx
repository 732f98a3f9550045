// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import { VersionNote } from "./version-note";

const PROJECT = "/长夜";

// Hoisted above the imports, since importing the store is what loads it. The count of 2 makes the
// note's button appear, as it is hidden at zero.
vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  const versions = { gitIsRepo: async () => true, gitStatusCount: async () => 2, gitCreateNode: async () => ({}) };
  Object.assign(window, { brimelDesktop: { ...versions, onToolEvent: () => () => undefined } });
});

let root: Root;
beforeEach(async () => {
  // React warns about `act` in an environment that does not declare itself with this flag.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  useAppStore.setState({ currentProject: { path: PROJECT, name: "", type: "novel" }, resolvedLocale: "zh-CN" });
  root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () =>
    root.render(
      <main id="main-content" tabIndex={-1}>
        <textarea />
        <VersionNote projectPath={PROJECT} />
      </main>,
    ),
  );
});
afterEach(() => {
  act(() => root.unmount());
  document.body.replaceChildren();
});

const find = <Name extends keyof HTMLElementTagNameMap>(name: Name) =>
  document.querySelector(name) as HTMLElementTagNameMap[Name];
/**
 * `click()` moves no focus by itself, so the button is focused first, as a real press would do.
 * That focus event is where the component learns which element had the keyboard before.
 */
const openNote = () =>
  act(async () => {
    find("button").focus();
    find("button").click();
  });
const press = (key: string) =>
  act(async () => void find("input").dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })));

it("gives the keyboard back to the text that the author came from", async () => {
  find("textarea").focus();
  await openNote();
  expect(document.activeElement).toBe(find("input"));
  await press("Escape");
  expect(document.activeElement).toBe(find("textarea"));

  await openNote();
  // React remembers the last value set on the element itself and drops an input event that seems
  // to change nothing. The prototype's setter gets past that memory, so `onValueChange` hears the
  // text.
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(find("input"), "初稿");
    find("input").dispatchEvent(new Event("input", { bubbles: true }));
  });
  await press("Enter");
  // Saving passes through several promises, so the form may still stand when `press` returns.
  await expect.poll(() => find("input")).toBeNull();
  expect(document.activeElement).toBe(find("textarea"));
});

it("gives it to the page when there was no such place", async () => {
  // Nothing had the focus, so no former element is known and `main` takes it, which its `tabIndex`
  // of -1 allows.
  await openNote();
  await press("Escape");
  expect(document.activeElement).toBe(find("main"));
});
