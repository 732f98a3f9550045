/*
 * Runs `changeCover` on a store in memory with real files in a temporary folder, and checks that
 * the cover named in the store agrees with the file on disk. Two desktop calls are replaced: the
 * picker answers through `picked`, and saving goes through `saveDetails` where a test has set it,
 * or else to the desktop's own method. Both are looked up at each call, so a test can change them
 * after the store has started.
 */
import { existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { useToastStore } from "../store/toasts";
import { changeCover } from "./change-cover";

let home: string;
let running: StoreInMemory;
let path: string;
let picked: () => Promise<string | null>;
let saveDetails: BrimelDesktop["saveProjectMeta"] | undefined;

beforeEach(async () => {
  saveDetails = undefined;
  home = realpathSync(mkdtempSync(join(tmpdir(), "change-cover-")));
  running = await startStoreInMemory(home, (desktop) => ({
    pickCoverImage: () => picked(),
    saveProjectMeta: (...args) => (saveDetails ?? desktop.saveProjectMeta)(...args),
  }));
  path = await make("长夜");
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  running.application.quit();
  rmSync(home, { recursive: true });
});

const cover = () => running.store.getState().currentProject?.coverImage;

/**
 * Also makes the project the current one, so a second call switches away from the first. The
 * `path` in here is local: the outer one still names the first project.
 */
async function make(name: string) {
  const path = await running.desktop.createProjectDirectory(undefined, name);
  await running.desktop.ensureProjectDocument(path, { name });
  await running.store.getState().openProject({ path, name, type: "novel" });
  return path;
}
function pick(name: string) {
  const picture = join(path, `drawn-${name}`);
  writeFileSync(picture, "picture");
  picked = async () => picture;
}

it("stores the chosen picture; a failed save never names a file that is gone", async () => {
  pick("a.png");
  expect(await changeCover(running.store)).toBe(true);
  expect(cover()).toBe(`${path}/cover.png`);

  saveDetails = async () => ({ ok: false, error: "disk full" });
  expect(await changeCover(running.store)).toBe(false);
  expect(cover(), "the same file holds the new picture").toBe(`${path}/cover.png`);
  // Another extension means another file name. The old file is gone although the save failed, so
  // the store has to name cover.jpg.
  pick("b.jpg");
  expect(await changeCover(running.store)).toBe(false);
  expect(existsSync(`${path}/cover.png`)).toBe(false);
  expect(cover()).toBe(`${path}/cover.jpg`);
  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual(
    Array(2).fill(expect.stringContaining("disk full")),
  );
});

it("gives no picture to a project that was opened meanwhile", async () => {
  pick("a.png");
  // Kept aside because `picked` is replaced next, and the new function would otherwise call
  // itself.
  const answer = picked;
  picked = async () => {
    await make("晴日");
    return answer();
  };
  expect(await changeCover(running.store)).toBe(false);
  // `cover()` now reads the second project, while `path` below still points at the first: neither
  // may get the picture.
  expect(cover()).toBeUndefined();
  expect(existsSync(`${path}/cover.png`)).toBe(false);
});
