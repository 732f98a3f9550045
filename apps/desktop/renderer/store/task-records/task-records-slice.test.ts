/*
 * Runs the background task actions against a store and desktop started in a temporary directory.
 * Tasks are submitted with functions whose answers the test gives later, so that projects can
 * change, tasks can be cancelled and lists can be read in between. Results are checked both in the
 * window's list and, by loading again or asking the desktop, in what was stored.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import type { ProjectRecord } from "../project/project-record";
import { runProjectResets } from "../project-reset";

let home: string;
let window: StoreInMemory;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "task-records-")));
  window = await startStoreInMemory(home);
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();

async function makeProject(name: string): Promise<ProjectRecord> {
  const path = join(home, "Documents", "Tessary", name);
  mkdirSync(path, { recursive: true });
  const { projectId } = await window.desktop.ensureProjectRegistration({ name, type: "novel", localFingerprint: path });
  return { path, name, type: "novel", projectId };
}

/**
 * The project is set first, because loading reads its id from the state. The resets empty the list
 * and outdate any load under way, so what appears afterwards was read from storage.
 */
async function enter(project: ProjectRecord) {
  window.store.setState({ currentProject: project });
  runProjectResets();
  await state().loadBgTasks();
}

/**
 * Leaves out ids and times, which differ from run to run.
 */
const shown = () => state().bgTasks.map(({ label, status, result, error }) => ({ label, status, result, error }));

it("stores a task with the project in which it began, whichever is open when it ends", async () => {
  const [first, second] = [await makeProject("长夜"), await makeProject("晴日")];
  await enter(first);
  const images = answeredLater<[AbortSignal], unknown>();
  state().submitBgTask({ type: "image_gen", label: "灯塔", execute: images.request });
  state().submitBgTask({ type: "image_gen", label: "船", execute: images.request });
  expect(shown()).toMatchObject([{ label: "船", status: "running" }, { label: "灯塔" }]);

  await enter(second);
  // Both tasks end while the second project is open, so its list must stay empty and the outcomes
  // can only be seen after returning to the first.
  await images.asked[0]?.answer({ images: 1 });
  await images.asked[1]?.fail("余额不足");
  expect(shown()).toEqual([]);
  await enter(first);
  expect(shown()).toEqual(
    expect.arrayContaining([
      { label: "灯塔", status: "completed", result: { images: 1 }, error: undefined },
      { label: "船", status: "failed", result: undefined, error: "余额不足" },
    ]),
  );
  const { createdAt } = state().bgTasks[0] ?? {};
  // A stored time that was read as local instead of UTC would be off by the zone's whole offset,
  // far more than a minute.
  expect(Math.abs(Date.now() - Date.parse(createdAt ?? ""))).toBeLessThan(60_000);

  state().clearFinishedBgTasks();
  // Loading again shows that the tasks are gone from storage too, not just from the list.
  await enter(first);
  expect(shown()).toEqual([]);
});

it("leaves a cancelled task cancelled, also when its function ends after all", async () => {
  const project = await makeProject("长夜");
  await enter(project);
  const images = answeredLater<[AbortSignal], unknown>();
  const id = state().submitBgTask({ type: "image_gen", label: "灯塔", execute: images.request });
  state().cancelBgTask(id);
  expect(images.asked[0]?.args[0].aborted).toBe(true);
  // The controller was removed by the cancelling, so `settle` ignores this answer.
  await images.asked[0]?.answer("late");
  expect(shown()).toMatchObject([{ status: "cancelled", result: undefined }]);
  // `persistTask` stores "cancelled" as "failed". The write is not awaited by `cancelBgTask`,
  // hence the polling.
  await vi.waitFor(async () =>
    expect(await window.desktop.listTasks(project.projectId ?? "")).toMatchObject([{ status: "failed" }]),
  );
});

it("loses no task that is started while the stored ones are read", async () => {
  await enter(await makeProject("长夜"));
  const loaded = state().loadBgTasks();
  // Submitted before the answer to the read is in, which makes `readTasks` ask again instead of
  // overwriting the list.
  state().submitBgTask({ type: "image_gen", label: "灯塔", execute: () => setImmediate("done") });
  await loaded;
  await vi.waitFor(() => expect(shown()).toMatchObject([{ label: "灯塔", status: "completed", result: "done" }]));
});
