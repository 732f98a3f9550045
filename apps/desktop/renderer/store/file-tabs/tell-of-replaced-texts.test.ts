/*
 * Plays through a project folder that is replaced by an older backup, and checks which chapters
 * the toast names and that their lost texts are in the history. Each opening starts a fresh store
 * over the same home folder, so the project is met as after a restart.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { useToastStore } from "../toasts";
import { tellOfReplacedTexts } from "./tell-of-replaced-texts";

let home: string;
let folder: string;
let window: StoreInMemory;

beforeEach(async () => {
  // The temporary folder can lie behind a symbolic link; the resolved path keeps comparisons of
  // paths from failing.
  home = realpathSync(mkdtempSync(join(tmpdir(), "replaced-texts-")));
  folder = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder, chapters: 3, charactersPerChapter: 60 });
  window = await startStoreInMemory(home);
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const chapter = (name: string) => join(folder, "chapters", name);
const versionsOf = (name: string) => {
  const history = join(folder, ".brimel", "history", "chapters", name);
  return readdirSync(history).map((version) => readFileSync(join(history, version), "utf8"));
};

/**
 * The new window takes the place of the old one, so that afterEach quits the running one. The
 * locale is fixed because the expected message contains its list separator, and earlier toasts are
 * cleared so that only this opening's are returned.
 */
async function openAgain(): Promise<string[]> {
  window.application.quit();
  window = await startStoreInMemory(home);
  window.store.setState({ resolvedLocale: "zh-CN" });
  useToastStore.setState({ toasts: [] });
  await tellOfReplacedTexts(window.store, folder);
  return useToastStore.getState().toasts.map(({ message }) => message);
}

it("finds what was written last when a backup takes the place of the closed project", async () => {
  const { writeFile } = window.desktop;
  for (const name of ["01.md", "02.md", "03.md"]) await writeFile(chapter(name), "雨停了。");
  const backup = join(home, "backup");
  // The backup holds the first sentence in all three chapters; only 01 and 02 are written again
  // after it.
  cpSync(folder, backup, { recursive: true });
  await writeFile(chapter("01.md"), "雨停了。她还站在桥上。");
  await writeFile(chapter("02.md"), "雨停了。灯灭了。");
  expect(await openAgain()).toEqual([]);

  // Whoever edits a text elsewhere finds the former one in its history anyway.
  writeFileSync(chapter("03.md"), "别处写的。");
  expect(await openAgain()).toEqual([]);

  rmSync(folder, { recursive: true });
  cpSync(backup, folder, { recursive: true });
  // A chapter that is missing altogether has to be reported like one with an older text.
  rmSync(chapter("02.md"));
  // 03 is back at the text last written through the app, so the list ends with 02.
  expect(await openAgain()).toEqual([expect.stringContaining("01.md、02.md。")]);
  expect(versionsOf("01.md")).toContain("雨停了。她还站在桥上。");
  expect(versionsOf("02.md")).toContain("雨停了。灯灭了。");
  // What was told once is not told at the next opening.
  expect(await openAgain()).toEqual([]);
});
