// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useAppStore } from "../store/use-app-store";
import { DeconPage } from "./deconstruction-page";

// The page asks for jobs and material names as soon as it is mounted, so both calls must exist
// before the store is loaded. They answer with nothing, which leads to the empty state.
vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  Object.assign(window, { brimelDesktop: { deconList: async () => [], listMaterialNames: async () => ({}) } });
});

it("says once that nothing has been taken apart yet", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  useAppStore.setState({ resolvedLocale: "zh-CN" });
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  await act(async () => root.render(<DeconPage />));
  // Splitting at a text that occurs once gives two parts; none would give one part, and a second
  // occurrence three.
  expect(page.textContent?.split("还没有拆解会话")).toHaveLength(2);
  act(() => root.unmount());
});
