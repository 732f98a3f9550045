// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { installLocalStorage } from "../../../../tests/support/local-storage";
import { useAppStore } from "../store/use-app-store";
import { SettingPage } from "./setting-page";

// Hoisted code runs before the imports, so the desktop bridge is already on the window when the
// store module is evaluated.
vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  Object.assign(window, { brimelDesktop: { readDirectory: async () => [{ name: "灯行.md", isDir: false }] } });
});

test("a search shows the cards that it finds, also from the documents", async () => {
  // React expects this flag wherever act is used and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  installLocalStorage();
  useAppStore.setState({
    currentProject: { path: "/书", name: "书", type: "novel" },
    projectDocumentHydrated: true,
    creativeFields: { asset_cards: [{ id: "card-1", name: "沈砚", type: "character" }] },
  });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<SettingPage />));
  // The documents tab must be the open one first; otherwise the change to "cards" at the end would
  // prove nothing.
  await act(async () => useAppStore.getState().setSettingTab("docs"));
  const search = document.querySelector("input") as HTMLInputElement;
  await act(async () => {
    // React tracks the value set on the element itself and ignores an input event that brings no
    // change. The prototype's setter goes round that tracking, so onValueChange really runs.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(search, "沈");
    search.dispatchEvent(new Event("input", { bubbles: true }));
  });
  expect(useAppStore.getState().settingView.tab).toBe("cards");
  act(() => root.unmount());
});
