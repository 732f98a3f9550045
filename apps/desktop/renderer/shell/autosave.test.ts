/*
 * Runs autosave against a store in memory and real files in a temporary folder. Each test types
 * into one open file, then polls the save status, the recorded writes or the unsaved copies, since
 * saving happens in the background. Hooks in the desktop's place can refuse, delay or fail a
 * write. Set-up order matters: window, store, project and file must be there before autosave
 * starts.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import type { ProjectRecord } from "../store/project/project-record";
import { AUTOSAVE_RETRY_EVENT, startAutoSave } from "./autosave";

/**
 * Short, to keep the tests quick; the delays below are fractions or multiples of it.
 */
const INTERVAL_MS = 200;

let home: string;
let running: StoreInMemory;
/**
 * Belongs to the autosave now running. A test that restarts it must assign this again, or the
 * clean-up stops the wrong one.
 */
let stop: () => void;
let writes: string[];
/** Called before each write; false refuses it. */
let beforeWrite: () => Promise<boolean>;

/**
 * Makes only syncField throw; file writes are refused separately, through beforeWrite.
 */
let isDiskFull = false;

beforeEach(async () => {
  vi.stubGlobal("window", new EventTarget());
  writes = [];
  beforeWrite = async () => true;
  home = realpathSync(mkdtempSync(join(tmpdir(), "autosave-")));
  running = await startStoreInMemory(home, (desktop) => ({
    async writeFile(path, content) {
      // Recorded before the answer is known, so a refused attempt counts as well.
      writes.push(content);
      return (await beforeWrite()) && desktop.writeFile(path, content);
    },
    async syncField(...request) {
      if (isDiskFull) throw new Error("ENOSPC: no space left on device, write");
      return desktop.syncField(...request);
    },
  }));
  running.store.setState({ autoSaveInterval: INTERVAL_MS });
  await state().openProject(project("长夜"));
  state().openFile(file(), "001.md", "");
  stop = startAutoSave(running.store);
});
afterEach(() => {
  // Autosave ends before the application and the folder go, so it starts no write into a deleted
  // folder.
  stop();
  running.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => running.store.getState();
function project(name: string): ProjectRecord {
  const path = join(home, "Documents", "Tessary", name);
  mkdirSync(path, { recursive: true });
  return { path, name, type: "novel" };
}
/**
 * Has to name the project that beforeEach opens.
 */
const file = () => join(home, "Documents", "Tessary", "长夜", "001.md");
const type = (text: string) => state().updateFileContent(file(), text);
const status = () => expect.poll(() => state().saveStatus);

it("waits for a pause in the typing, but not for ever", async () => {
  type("雨");
  await delay(INTERVAL_MS / 2);
  type("雨停");
  await status().toBe("saved");
  expect(writes).toEqual(["雨停"]);

  const began = Date.now();
  // A letter comes every 20 ms, so the 200 ms pause never arises. The loop ends at the second
  // write or after 4 seconds; only a save in the midst of typing gives two writes.
  for (let letters = 1; writes.length === 1 && Date.now() - began < 20 * INTERVAL_MS; letters++) {
    type("灯".repeat(letters));
    await delay(INTERVAL_MS / 10);
  }
  expect(writes).toHaveLength(2);
});

it("says when a save fails, and tries again when the author asks or turns away", async () => {
  beforeWrite = async () => false;
  type("雨停了。");
  await status().toBe("error");
  expect(existsSync(file())).toBe(false);
  beforeWrite = async () => true;
  window.dispatchEvent(new Event(AUTOSAVE_RETRY_EVENT));
  await status().toBe("saved");
  type("雨停了。灯灭了。");
  window.dispatchEvent(new Event("blur"));
  // Checked without polling: losing focus must start the save within the event itself, not after
  // the interval.
  expect(state().saveStatus).toBe("saving");
  await status().toBe("saved");
  expect(readFileSync(file(), "utf8")).toBe("雨停了。灯灭了。");
});

it("saves what a full disk has refused as soon as there is room, whether the author types or not", async () => {
  // Autosave is started anew so that its setInterval is the fake one. setTimeout stays real, and
  // ordinary delays still run out by themselves.
  stop();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  stop = startAutoSave(running.store);
  running.store.setState({ projectDocumentHydrated: true });
  isDiskFull = true;
  beforeWrite = async () => false;
  type("雨停了。");
  state().updateField("world_setting", { premise: "边城" });
  await status().toBe("error");
  expect(state().unwrittenFields()).toEqual(["world_setting"]);
  isDiskFull = false;
  beforeWrite = async () => true;
  // Time alone brings the retry here: no typing, no blur and no retry event.
  vi.advanceTimersByTime(5000);
  await status().toBe("saved");
  await expect.poll(() => state().unwrittenFields()).toEqual([]);
  expect(readFileSync(file(), "utf8")).toBe("雨停了。");
  vi.useRealTimers();
});

it("keeps what is typed while a save waits for another program", async () => {
  // Replaced once a write begins, and then releases that write.
  let letGo = (): void => undefined;
  beforeWrite = () => new Promise((resolve) => (letGo = () => resolve(true)));
  type("雨停了。");
  await status().toBe("saving");
  type("雨停了。灯灭了。");
  const copies = () => expect.poll(() => running.desktop.listUnsavedTexts(dirname(file())));
  await copies().toEqual([{ path: "/001.md", text: "雨停了。灯灭了。" }]);
  // Must come before letGo, or the write of the later text would wait on a new promise that nobody
  // resolves.
  beforeWrite = async () => true;
  letGo();
  await copies().toEqual([]);
  expect(readFileSync(file(), "utf8")).toBe("雨停了。灯灭了。");
});

it("never writes over a file that somebody else changed, before the author has chosen", async () => {
  type("我的");
  state().markExternalChange(file(), "changed");
  await status().toBe("error");
  // The error comes from the mark alone; no write was even tried.
  expect(writes).toEqual([]);
  state().closeFile(file());
  await status().toBe("idle");
});

it("leaves the files alone while it is switched off, and no trace of a save in the next project", async () => {
  state().setPreferences({ autoSaveEnabled: false });
  type("雨停了。");
  // The application may end at any moment.
  const kept = () => running.store.desktop.listUnsavedTexts(join(home, "Documents", "Tessary", "长夜"));
  await expect.poll(kept).toEqual([{ path: "/001.md", text: "雨停了。" }]);
  expect([state().saveStatus, writes]).toEqual(["idle", []]);

  // Switching on is enough to save the waiting text, without another keystroke.
  state().setPreferences({ autoSaveEnabled: true });
  await expect.poll(() => writes).toEqual(["雨停了。"]);
  await status().toBe("saved");
  type("雨又下了。");
  const next = project("晴日");
  // The project changes in the middle of the write, so its success belongs to the old one and the
  // status has to end as "idle", not "saved".
  beforeWrite = async () => {
    running.store.setState({ currentProject: next });
    return true;
  };
  window.dispatchEvent(new Event("blur"));
  await expect.poll(() => state().currentProject).toBe(next);
  await status().toBe("idle");
});
