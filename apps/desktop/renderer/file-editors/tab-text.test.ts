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
  // The first call makes the record of this tab, with the opening text as the known one. The
  // store's subscriber measures the changes below against it.
  const tabText = tabTextOf(tab);
  // The tab is unsaved neither before nor after this change, so the new text is given without
  // undo.
  reconcileExternalFile(path, "灯亮了。", "灯灭了。");
  expect(tabText.given).toEqual({ text: "灯亮了。", canUndo: false });
  // This does not go through handOver, so the record still knows the former text and takes this
  // one as given.
  updateFileContent(path, "灯还亮着。");
  expect(tabText.given).toEqual({ text: "灯还亮着。", canUndo: true });
});

it("undo also leads back to the text from before a passage that came ahead of the editor", () => {
  const { openFile, updateFileContent } = useAppStore.getState();
  const path = "/长夜/chapters/002.md";
  openFile(path, "002.md", "雨停了。");
  // Nobody has asked for the tab's record yet. The subscriber makes it from the former tab, and
  // `first` keeps that text.
  updateFileContent(path, "天晴了。");
  const tab = useAppStore.getState().openFiles.find((open) => open.path === path);
  if (!tab) throw new Error("The tab is missing");
  expect(tabTextOf(tab)).toMatchObject({
    first: { text: "雨停了。" },
    given: { text: "天晴了。", canUndo: true },
  });
});

it("a text that is opened again as it stands in the file has the words that were typed before", () => {
  const { openFile } = useAppStore.getState();
  const path = "/长夜/materials/003.md";
  const tabText = () => {
    const tab = useAppStore.getState().openFiles.find((open) => open.path === path);
    if (!tab) throw new Error("The tab is missing");
    return tabTextOf(tab);
  };
  openFile(path, "003.md", "雨停了。");
  tabText().handOver("雨停了。她走了。");
  // The change of asSource drops the record. The next one begins with what handOver put into the
  // store.
  openFile(path, "003.md", "", { asSource: true });
  expect(tabText().first.text).toBe("雨停了。她走了。");
});
