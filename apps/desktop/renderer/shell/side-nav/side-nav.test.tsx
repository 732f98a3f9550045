// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import { SideNav } from "./side-nav";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

it("opens a panel at a double click, and closes it when it is pressed again later", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The locale decides the button's label, by which the test finds it below.
  useAppStore.setState({ resolvedLocale: "zh-CN", activeSidebarPanel: "explorer" });
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  act(() => root.render(<SideNav />));
  // `detail` is the number of clicks in a row: 1 and 2 make up a double click, and a later press
  // starts again at 1.
  const press = (detail: number) =>
    act(() => {
      const button = page.querySelector('[aria-label="搜索"]');
      button?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    });
  press(1);
  press(2);
  expect(useAppStore.getState().activeSidebarPanel).toBe("search");
  // The panel is open and this is a first click again, so it counts as a press of its own and
  // brings the files back.
  press(1);
  expect(useAppStore.getState().activeSidebarPanel).toBe("explorer");
  act(() => root.unmount());
});
