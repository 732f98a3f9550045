/*
 * Checks the project tree's listing against real files in a temporary folder, with the store in
 * memory. Before each test a small project is written and opened. The reading of directories is
 * wrapped, so that a reading of the project folder is noted with its depth and held up until
 * whileReading has run. Through that hook a test opens a folder, writes a file or switches
 * projects in the middle of a reading.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { FolderEntry } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { findNode } from "./tree-entries";
import { createTreeListing } from "./tree-listing";

let home: string;
let folder: string;
let running: StoreInMemory;
/** One for each time that the project folder itself was read. */
let readings: number[];
/** Runs before the listing of the project folder is answered. */
let whileReading: () => unknown;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "tree-listing-")));
  readings = [];
  whileReading = () => undefined;
  running = await startStoreInMemory(home, ({ readDirectory }) => ({
    async readDirectory(path, levels): Promise<FolderEntry[]> {
      // The entries are taken before the hook runs, so whatever it writes to the disk is missing
      // from this answer.
      const entries = await readDirectory(path, levels);
      if (path === folder) {
        readings.push(levels ?? 0);
        await whileReading();
      }
      return entries;
    },
  }));
  folder = await running.desktop.createProjectDirectory(undefined, "长夜");
  write("资料/一/二/三/底.md");
  write("chapters/001.md");
  await running.store.getState().openProject({ path: folder, name: "长夜", type: "novel" });
});
afterEach(() => {
  running.application.quit();
  rmSync(home, { recursive: true });
});

function write(path: string) {
  mkdirSync(join(folder, path, ".."), { recursive: true });
  writeFileSync(join(folder, path), "雨。");
}

const showTree = async () => {
  const listing = createTreeListing(running.store);
  await listing.getState().showProject();
  const names = (path: string) => findNode(listing.getState().tree, path)?.children?.map(({ name }) => name);
  return { listing, names };
};

it("keeps what is open through a reading, however deep it lies, and whatever is opened meanwhile", async () => {
  const { listing, names } = await showTree();
  for (const path of ["/资料", "/资料/一", "/资料/一/二"]) await listing.getState().expand(path);
  // The refresh finds this folder too, since it looks through the open ones again after each
  // folder it reads.
  whileReading = () => listing.getState().expand("/资料/一/二/三");
  write("chapters/002.md");
  await listing.getState().refresh();
  expect(names("/资料/一/二/三")).toEqual(["底.md"]);
  expect(names("/chapters")).toEqual(["001.md", "002.md"]);

  // Only the listing is renamed, so the deeper folder must stay filled and open without another
  // reading.
  listing.getState().rename("/资料", "旧资料");
  expect(names("/旧资料/一/二/三")).toEqual(["底.md"]);
  expect([...listing.getState().expanded]).toContain("/旧资料/一/二/三");
});

it("reads once more after a burst of changes, and not once for each", async () => {
  const { listing } = await showTree();
  readings = [];
  // The first call starts a reading, and the other 99 share the single one that waits for it: two
  // readings of three levels.
  await Promise.all(Array.from({ length: 100 }, () => listing.getState().refresh()));
  expect(readings).toEqual([3, 3]);
});

it("does not lose what the author makes while the folder is being read", async () => {
  const { listing, names } = await showTree();
  const { change, refresh } = listing.getState();
  whileReading = () => {
    whileReading = () => undefined;
    write("新的.md");
    // The tree stays the same, but a change during a reading still asks for a further one.
    change((tree) => tree);
  };
  await refresh();
  await refresh();
  expect(names("/")).toContain("新的.md");
});

it("shows an empty project as empty, and takes nothing in after another one was opened", async () => {
  rmSync(folder, { recursive: true });
  const { listing, names } = await showTree();
  expect(names("/")).toEqual([]);
  mkdirSync(folder);
  // An empty answer would be turned down anyway once a tree is shown. With a chapter in it, only
  // the switch of projects keeps it out.
  write("chapters/001.md");
  whileReading = () =>
    running.store.getState().openProject({ path: join(home, "另一本"), name: "另一本", type: "novel" });
  await listing.getState().refresh();
  expect(names("/")).toEqual([]);
});
