/*
 * Runs the project watcher on a real temporary folder with the system's own file events, so the
 * tests wait for reports to arrive or to stay away. Each test gets a new folder, watcher, event
 * list and log. The marks for own saves and the path helpers are checked directly, without a
 * watcher.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import type { ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { toRelPath } from "../../ground/path-safety/project-paths";
import { createProjectWatcher, type ProjectWatcher } from "./project-watcher";
import { createSelfWrites } from "./self-writes";
import { isNoise } from "./watch-tree";

let home: string;
let project: string;
let events: ToolEvent[];
let watcher: ProjectWatcher;
let entries: Record<string, unknown>[];

beforeEach(() => {
  // The temporary folder can lie behind a symbolic link, as on macOS; the real path keeps one
  // spelling throughout.
  home = realpathSync(mkdtempSync(join(tmpdir(), "project-watcher-")));
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(join(project, "chapters"), { recursive: true });
  mkdirSync(join(project, ".git"));
  const recorded = createRecordedLog();
  entries = recorded.entries;
  events = [];
  watcher = createProjectWatcher({
    toolEvents: { notifyUI: (event) => events.push(event) },
    allowedPaths: createAllowedPaths(home),
    log: recorded.log,
  });
});
afterEach(() => {
  // Real timers come back first, as one test fakes them; the watch ends before its folder is
  // deleted.
  vi.useRealTimers();
  watcher.unwatchProject();
  rmSync(home, { recursive: true, force: true });
});

const write = (name: string) => writeFileSync(join(project, name), String(Math.random()));
const save = (name: string) => {
  const file = join(project, name);
  // The callback gets the file that holds the new text before it takes its place. A rename keeps
  // size, modification time and inode, so the mark still fits afterwards.
  atomicWriteFileSync(file, "ours", "utf8", (written) => watcher.registerSelfWrite(file, written));
};
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The folder is watched once an edit in it is heard. */
async function watchUntilHeard() {
  watcher.watchProject(project);
  // The interval must exceed the 300 ms quiet period plus the 50 ms of gathering. Faster probes
  // would restart the timer each time, and no event would ever come.
  await vi.waitFor(
    () => {
      write("probe.md");
      expect(events).not.toEqual([]);
    },
    { timeout: 10_000, interval: 400 },
  );
  // The last probe was written just before the check that passed, so its own report is still on
  // the way. It has to arrive before the list is emptied.
  await pause(400);
  events.length = 0;
}

it("reports a burst of outside edits as one event, without our own saves and hidden files", async () => {
  await watchUntilHeard();
  const chapters = Array.from({ length: 200 }, (_, index) => `chapters/${index}.md`);
  save("saved.md");
  // Another program changes it right after our own save.
  save("chapters/0.md");
  // This second write to chapters/0.md changes its state, so the mark of the save no longer
  // matches and the edit is reported with the other 199. Nothing touches saved.md again, and it
  // stays silent.
  for (const name of [...chapters, ".git/index", ".hidden"]) write(name);
  const reported = () => events.flatMap((event) => (event.type === "file:changed" ? (event.paths ?? []) : []));
  await vi.waitFor(() => expect(reported()).toHaveLength(chapters.length), { timeout: 10_000 });

  expect(new Set(reported())).toEqual(new Set(chapters.map((name) => `/${name}`)));
  expect(events[0]).toMatchObject({ type: "file:changed", projectPath: project, path: reported()[0] });
  // A busy machine may pause within the burst.
  expect(events.length).toBeLessThan(5);
});

it("forgets what it had not reported when it turns to another folder", async () => {
  await watchUntilHeard();
  write("late.md");
  // Longer than the 50 ms of gathering and shorter than the 300 ms quiet period: the change is
  // noted but not yet reported when the folder switches.
  await pause(100);
  watcher.watchProject(join(project, "chapters"));
  await pause(500);
  expect(events).toEqual([]);
});

it("refuses folders that pages may not see, and does without one that is gone", () => {
  expect(() => watcher.watchProject(home)).toThrow("Path outside allowed scope: ");
  // A missing folder does not throw, unlike a forbidden one: the watcher logs it and goes on
  // unwatched.
  watcher.watchProject(join(project, "gone"));
  expect(entries).toMatchObject([{ msg: "project watcher unavailable", projectDir: join(project, "gone") }]);
});

it("takes one change for the echo of a save, and only for two seconds", () => {
  vi.useFakeTimers();
  const { registerSelfWrite, isSelfWrite } = createSelfWrites();
  const file = join(project, "a.md");
  write("a.md");
  registerSelfWrite(file, file);
  // The first question uses the mark up, so the second is answered no although the file is
  // unchanged.
  expect([isSelfWrite(join(project, ".", "a.md")), isSelfWrite(file)]).toEqual([true, false]);
  registerSelfWrite(file, file);
  // One millisecond past the lifetime of 2000; the faked clock moves Date.now along with it.
  vi.advanceTimersByTime(2001);
  expect(isSelfWrite(file)).toBe(false);
});

it("knows paths in both spellings", () => {
  expect(toRelPath("chapters\\ch-1.md")).toBe("/chapters/ch-1.md");
  expect(["a/.git/b", "a\\node_modules\\b", ".a.md.tmp-1"].map(isNoise)).toEqual([true, true, true]);
  // A missing path is not noise: it means that anything may have changed, and must get through.
  expect(["chapters/1.md", "", undefined].map(isNoise)).toEqual([false, false, false]);
});
