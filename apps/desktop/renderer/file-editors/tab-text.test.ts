// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { useAppStore } from "../store/use-app-store";
import { tabTextOf } from "./tab-text";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: { keepFormerText: async () => undefined } }));

it("undo takes back what the author has accepted here, and not what others write into the file", () => {
  const { openFile, updateFileContent, reconcileExternalFile } = useAppStore.getState();
  const path = "/长夜/chapters/001.md";
  openFile(path, "001.md", "灯灭了。");
  const [tab] = useAppStore.getState().openFiles;
  if (!tab) throw new Error("The tab is missing");
  const tabText = tabTextOf(tab);
  reconcileExternalFile(path, "灯亮了。", "灯灭了。");
  expect(tabText.given).toEqual({ text: "灯亮了。", canUndo: false });
  updateFileContent(path, "灯还亮着。");
  expect(tabText.given).toEqual({ text: "灯还亮着。", canUndo: true });
});
