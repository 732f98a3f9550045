// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { type Shortcuts, useGlobalShortcuts } from "./use-global-shortcuts";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

/**
 * Offers two places for a key press: the ordinary page and a question. Both sit under the same
 * window listener.
 */
function Window({ shortcuts }: { shortcuts: Shortcuts }) {
  useGlobalShortcuts(shortcuts);
  return (
    <>
      <main tabIndex={-1} />
      <div role="alertdialog" tabIndex={-1} />
    </>
  );
}

it("lets nothing but saving happen behind a question", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const heard: string[] = [];
  const shortcuts = Object.fromEntries(["s", "w", "z"].map((key) => [key, () => heard.push(key)]));
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  act(() => root.render(<Window shortcuts={shortcuts} />));
  const press = (where: string) => {
    for (const key of Object.keys(shortcuts)) {
      // The stubbed desktop names no platform, so Ctrl is the modifier and not ⌘. The event has to
      // bubble, because the listener is on the window.
      const event = new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true, cancelable: true });
      page.querySelector(where)?.dispatchEvent(event);
    }
    // Returns what was heard and empties the list, so that the next round starts from nothing.
    return heard.splice(0);
  };
  expect(press("main")).toEqual(["s", "w", "z"]);
  // The handlers for "w" and "z" are found but not run, because the target lies inside the
  // question.
  expect(press("[role=alertdialog]")).toEqual(["s"]);
  act(() => root.unmount());
});
