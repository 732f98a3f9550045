/*
 * Runs the version store against a real folder in the temporary directory, with an app store held
 * in memory. The messages to the author are read from the toast store, which tells whether a save
 * was reported and how often.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { useToastStore } from "../store/toasts";
import { createVersionHealth } from "./version-health";

let home: string;
let running: StoreInMemory;
let path: string;

beforeEach(async () => {
  // The temporary directory can be a link on some systems; realpathSync gives the path that it
  // resolves to.
  home = realpathSync(mkdtempSync(join(tmpdir(), "version-health-")));
  running = await startStoreInMemory(home);
  path = await running.desktop.createProjectDirectory(undefined, "长夜");
  await running.store.getState().openProject({ path, name: "长夜", type: "novel" });
  // Without .git the first look must find no repository.
  rmSync(join(path, ".git"), { recursive: true });
  // The toast store is shared by the tests, so messages from before are dropped.
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  running.application.quit();
  rmSync(home, { recursive: true });
});

const levels = () => useToastStore.getState().toasts.map(({ level }) => level);

it("tells what is in no version yet, and a press on the button mends it once", async () => {
  const health = createVersionHealth(running.store);
  await health.getState().refresh();
  expect(health.getState()).toMatchObject({ versions: [], health: { hintKey: "overview.healthNoRepo" } });
  await health.getState().save();
  expect(levels()).toEqual(["error"]);

  await running.desktop.gitInit(path);
  // One new file that is in no version makes the count 1.
  writeFileSync(join(path, "001.md"), "雨停了。");
  await health.getState().refresh();
  expect(health.getState().health).toMatchObject({ hintKey: "overview.healthUnsaved", values: { count: 1 } });
  const before = health.getState().versions.length;
  // The second call finds isSaving set and returns, hence one more version and one success
  // message.
  await Promise.all([health.getState().save(), health.getState().save()]);
  expect(health.getState().health).toMatchObject({ status: "ok" });
  expect(health.getState().versions).toHaveLength(before + 1);
  expect(levels()).toEqual(["error", "success"]);

  const leave = health.getState().follow();
  writeFileSync(join(path, "001.md"), "灯灭了。");
  await running.desktop.gitCreateNode(path, "在别处存的版本");
  // The next timed look is half a minute off, so the poll depends on the change event to bring the
  // version in.
  await expect.poll(() => health.getState().versions[0]?.message).toBe("在别处存的版本");
  leave();
});

it("says nothing about a project that was closed meanwhile", async () => {
  const health = createVersionHealth(running.store);
  // The save is under way when the project closes, and its end must not produce a message.
  const saved = health.getState().save();
  await running.store.getState().closeProject();
  await saved;
  expect(levels()).toEqual([]);
});
