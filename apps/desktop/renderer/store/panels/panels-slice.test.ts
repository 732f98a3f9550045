/*
 * Checks what the panels keep from one window to the next, and when a split is refused. A second
 * store over the same local storage stands for the next start, and refusals are read from the
 * newest toast.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { useToastStore } from "../toasts";

beforeEach(installLocalStorage);

function openWindow() {
  const { getState, setState } = createAppStore({} as BrimelDesktop);
  // The toasts are compared as Chinese text, so the locale must be fixed.
  setState({ resolvedLocale: "zh-CN" });
  return getState;
}
const lastToast = () => useToastStore.getState().toasts.at(-1)?.message;

it("comes up as it was left, with new sizes within their limits", () => {
  // Stored sizes are taken as they are when they are finite numbers, so 1000 survives the start;
  // the text "wide" falls back to 360.
  localStorage.setItem("projectTreeWidth", "1000");
  localStorage.setItem("agentPanelWidth", '"wide"');
  const window = openWindow();
  expect(window()).toMatchObject({ projectTreeWidth: 1000, agentPanelWidth: 360, activePage: "overview" });
  window().setProjectTreeWidth(1000);
  window().setAgentPanelWidth(100);
  window().setMainView("files");
  window().setActivePage("outline");
  expect(window().mainView).toBe("page");
  // The setters have stored 400 for 1000 and 280 for 100, and the next window starts with these.
  expect(openWindow()()).toMatchObject({ projectTreeWidth: 400, agentPanelWidth: 280, activePage: "outline" });
});

it("never splits a file with itself, nor beside an expanded agent panel", () => {
  const window = openWindow();
  window().openFile("/书/a.md", "a.md", "");
  // The single open file is the active one, so nothing is left for the second pane.
  window().setSplit("horizontal");
  expect(window().splitDirection).toBe("none");
  expect(lastToast()).toMatch("再打开一个文件即可使用分屏");

  window().openFile("/书/b.md", "b.md", "");
  // The path is that of the active tab, so the first other tab, a.md, is taken.
  window().setSplit("vertical", "/书/b.md");
  expect(window()).toMatchObject({ splitDirection: "vertical", splitFilePath: "/书/a.md" });
  window().setAgentExpanded(true);
  expect(window()).toMatchObject({ agentExpanded: true, splitDirection: "none", splitFilePath: null });
  window().setSplit("horizontal", "/书/a.md");
  expect(window().splitDirection).toBe("none");
  expect(lastToast()).toBe("请先收起工作台再分屏");
  // The outline split is let through while the agent panel is expanded; only a split with a second
  // file is refused.
  window().setSplit("outline", "/书/a.md");
  expect(window()).toMatchObject({ splitDirection: "outline", splitFilePath: null, mainView: "files" });
  window().setActivePage("writing");
  expect(window().agentExpanded).toBe(false);
});
