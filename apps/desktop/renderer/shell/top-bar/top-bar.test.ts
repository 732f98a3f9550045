/*
 * Checks the logic behind the top bar without rendering it: saving, the message for a failed save,
 * the counting of open sections and the moving of the mark. The saving test runs a store against
 * real files in a temporary folder and holds back one word count to force a switch of projects in
 * the middle of a save. The others call the functions with small made-up states.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it, onTestFinished } from "vitest";
import { startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { type AppState, createAppStore } from "../../store/app-store";
import type { ChapterRecord } from "../../store/chapter-files/chapter-record";
import type { ProjectRecord } from "../../store/project/project-record";
import { useToastStore } from "../../store/toasts";
import { showSaveFailure } from "../save-failure";
import { neighbour } from "./menu-dropdown";
import { type MenuCommands, topMenus } from "./menus";
import { saveEverything, withCountedSections } from "./save-everything";

it("saves for the project in which it was asked, and leaves no sign of it in the next", async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS; the resolved path avoids two
  // spellings of the same file.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "save-everything-")));
  // Already resolved, so the first save is not held up; it is replaced by a pending promise before
  // the second.
  let hasSwitched = Promise.resolve();
  const { store, application } = await startStoreInMemory(home, (desktop) => ({
    wordCount: async (path) => {
      // Read at the time of the call: the promise can be exchanged later, and first, declared
      // further down, must exist before any count is asked for.
      if (path === first.path) await hasSwitched;
      return desktop.wordCount(path);
    },
  }));
  onTestFinished(() => {
    application.quit();
    rmSync(home, { recursive: true });
  });
  const [first, second] = ["长夜", "晴日"].map((name): ProjectRecord => {
    const path = join(home, "Documents", "Tessary", name);
    mkdirSync(path, { recursive: true });
    return { path, name, type: "novel" };
  }) as [ProjectRecord, ProjectRecord];
  const type = (text: string) => {
    store.getState().openFile(`${first.path}/001.md`, "001.md", "");
    store.getState().updateFileContent(`${first.path}/001.md`, text);
  };

  await store.getState().openProject(first);
  type("雨停了。");
  await saveEverything(store);
  expect(readFileSync(`${first.path}/001.md`, "utf8")).toBe("雨停了。");
  expect(store.getState().saveStatus).toBe("saved");

  // The first save left its own message, which would spoil the check for no messages at the end.
  useToastStore.setState({ toasts: [] });
  type("灯灭了。");
  let letGo: () => void = () => undefined;
  // The executor runs at once, so letGo is the real resolver before anyone calls it.
  hasSwitched = new Promise((resolve) => {
    letGo = resolve;
  });
  // Not awaited, so that the second project opens while this save is under way. A count for the
  // first project cannot end before letGo, which comes after the switch.
  const overtaken = saveEverything(store);
  await store.getState().openProject(second);
  letGo();
  await overtaken;
  expect(store.getState().currentProject).toEqual(second);
  // The switch may set a status of its own, so the test rules out just the one that would never
  // end.
  expect(store.getState().saveStatus).not.toBe("saving");
  expect(useToastStore.getState().toasts).toEqual([]);
});

it("says in the author's words why nothing was saved", () => {
  useToastStore.setState({ toasts: [] });
  // The locale is all this message needs from the state.
  const getState = () => ({ resolvedLocale: "zh-CN" }) as AppState;
  showSaveFailure({ getState }, "ENOSPC: no space left on device, write");
  expect(useToastStore.getState().toasts).toMatchObject([{ message: "保存失败 — 磁盘已满" }]);
});

it("counts the sections that are open in a tab, without white space", () => {
  const chapter: ChapterRecord = {
    id: "c1",
    title: "潮信",
    sortOrder: 0,
    status: "draft",
    sections: [
      { id: "s1", sortOrder: 0, contentFile: "chapters\\001.md", wordCount: 1 },
      { id: "s2", sortOrder: 1, contentFile: "chapters/002.md", wordCount: 7 },
    ],
  };
  // The project path has a backslash and the tab a slash, as have the two content files: sections
  // and tabs match only after both sides are normalized.
  const [counted] = withCountedSections([chapter], "C:\\书", [
    { path: "C:/书/chapters/001.md", content: "灯油 不对。\n" },
  ]);
  // Without the space and the line break the tab holds four characters and a full stop, so 1
  // becomes 5; the second section has no tab and keeps its 7.
  expect(counted?.sections.map(({ wordCount }) => wordCount)).toEqual([5, 7]);
});

it("moves the mark over what can be chosen while no project is open, around both ends", () => {
  const { getState } = createAppStore({} as BrimelDesktop);
  // The commands may be missing because no handler is run, and the translator returns the key, so
  // labels can be compared without a language.
  const [file] = topMenus(getState(), {} as MenuCommands, (key) => key, false);
  const items = file?.items ?? [];
  const labelAt = (at: number) => {
    const item = items[at];
    return item?.type === "action" ? item.label : item?.type;
  };
  // Enabled here are the indexes 0, 1, 2 and 5. Up without a mark gives 5, down from 5 wraps to 0,
  // and up from 0 wraps to 5.
  const last = neighbour(items, -1, -1);
  expect([last, neighbour(items, last, 1), neighbour(items, 0, -1)].map(labelAt)).toEqual([
    "topbar.saveAll",
    "topbar.newProject",
    "topbar.saveAll",
  ]);
});
