/*
 * Runs the watcher on a real temporary folder with real timers and records the time of each scan.
 * Since watching may begin late, writes are repeated until a first scan shows that changes are
 * heard; then come a burst, a file of another type and a stop.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { DEBOUNCE_MS } from "../../workspace/folder-watching/debounced-folder-watcher";
import { createCraftFolderWatcher } from "./craft-folder-watcher";

const home = mkdtempSync(join(tmpdir(), "craft-folder-"));
const craftDir = join(home, "craft-kb");
const { log, entries } = createRecordedLog();
const scans: number[] = [];
const watcher = createCraftFolderWatcher({ craftDir, scanAndReindexCraftKb: async () => scans.push(Date.now()), log });

afterEach(() => {
  watcher.stopCraftKbWatcher();
  rmSync(home, { recursive: true });
});

it("scans once, half a second after the last change of a burst, and only for documents", async () => {
  // The second start must change nothing: the log is expected to hold one start message at the
  // end.
  watcher.startCraftKbWatcher();
  watcher.startCraftKbWatcher();
  const write = (name: string) => writeFileSync(join(craftDir, name), String(Math.random()));
  // The folder is watched once a change in it is heard.
  const probing = setInterval(() => write("开篇.md"), 2 * DEBOUNCE_MS);
  await vi.waitFor(() => expect(scans).not.toEqual([]), { timeout: 10_000 });
  clearInterval(probing);
  // Lets the last probing write run out its delay, or its scan would be counted with the burst.
  await pause(3 * DEBOUNCE_MS);

  scans.length = 0;
  mkdirSync(join(craftDir, "节奏"));
  for (const name of ["节奏/a.MD", "b.md", "开篇.md"]) write(name);
  await pause(DEBOUNCE_MS / 2);
  const last = Date.now();
  write("b.md");
  write("notes.txt");
  await vi.waitFor(() => expect(scans).toHaveLength(1), { timeout: 10_000 });
  // Allows ten milliseconds of difference between timer and clock.
  expect(scans[0]).toBeGreaterThanOrEqual(last + DEBOUNCE_MS - 10);

  write("notes.txt");
  await pause(2 * DEBOUNCE_MS);
  write("b.md");
  await pause(DEBOUNCE_MS / 2);
  // Stops within the delay of the last write, so the pending scan must be dropped and the count
  // stays at one.
  watcher.stopCraftKbWatcher();
  await pause(DEBOUNCE_MS);
  expect(scans).toHaveLength(1);
  expect(entries.map(({ msg }) => msg)).toEqual(["craft KB watcher started"]);
});
