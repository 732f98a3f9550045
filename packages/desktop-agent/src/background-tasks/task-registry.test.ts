/*
 * Drives a `BgTaskRegistry` through the life of its tasks, with a project folder on the real disk
 * and a clock that the tests move. `dispatch` starts a task whose end the test decides, and
 * `stored` and `store` read and write the task file past the registry. Comparing that file with
 * the registry's answers shows what would survive a restart. Each test has its own folder and
 * registry, so no task carries over.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BgTaskRecord } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { BgTaskOutcome } from "../contracts/background-task";
import { logger } from "../runs/logger";
import { BG_TASK_TIMEOUT_MS, BgCapacityError, type BgTaskDispatch, BgTaskRegistry } from "./task-registry";

let home: string;
let projectPath: string;
let registry: BgTaskRegistry;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "bg-tasks-"));
  projectPath = join(home, "novel");
  mkdirSync(projectPath);
  registry = new BgTaskRegistry();
  // Set up after the registry is made but before any task starts, so a task's time limit runs on
  // the fake clock.
  vi.useFakeTimers();
  vi.spyOn(logger, "warn").mockReturnValue(undefined);
  vi.spyOn(logger, "info").mockReturnValue(undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/** A task whose end the test decides. */
function dispatch(more: Partial<BgTaskDispatch> = {}) {
  // Placeholders until the promise below hands over its real functions, which happens at once, as
  // a promise runs its executor synchronously.
  let resolve: (outcome: BgTaskOutcome) => void = () => undefined;
  let fail: (error: Error) => void = () => undefined;
  const outcome = new Promise<BgTaskOutcome>((...settle) => {
    [resolve, fail] = settle;
  });
  let signal: AbortSignal | undefined;
  // Keeps the signal that the registry passes in; it is the only way the test can see that a task
  // was asked to stop.
  const start: BgTaskDispatch["start"] = (task) => {
    signal = task.signal;
    return { childSessionId: "child", outcome };
  };
  const { taskId } = registry.dispatchBg({
    parentSessionId: "leader",
    projectPath,
    role: "researcher",
    prompt: "查",
    notify: "toast",
    start,
    ...more,
  });
  // Settling only queues the registry's reaction. Moving the clock by 1 ms asynchronously lets it
  // run before the test goes on.
  const end = async (outcome: BgTaskOutcome) => {
    resolve(outcome);
    await vi.advanceTimersByTimeAsync(1);
  };
  // `isStopped` and `read` are functions, so they tell the state at the time of asking and not
  // that of the dispatch.
  return { taskId, end, fail, isStopped: () => signal?.aborted, read: () => registry.get(taskId) };
}

const file = (project = projectPath) => join(project, ".brimel", "bg-tasks.json");
const stored = (project = projectPath): BgTaskRecord[] => JSON.parse(readFileSync(file(project), "utf8"));
/**
 * A string is written as it stands, which lets a test store broken JSON or a byte order mark.
 */
const store = (records: unknown, project = projectPath) => {
  mkdirSync(join(project, ".brimel"), { recursive: true });
  writeFileSync(file(project), typeof records === "string" ? records : JSON.stringify(records));
};
const record = (taskId: string, more: Partial<BgTaskRecord> = {}): BgTaskRecord => ({
  taskId,
  parentSessionId: "leader",
  childSessionId: "child",
  role: "researcher",
  projectPath,
  promptDigest: "查",
  status: "completed",
  startedAt: 1,
  updatedAt: 1,
  notify: "toast",
  ...more,
});

it("follows a task to its end and hands out its result", async () => {
  // The last character before the text takes two UTF-16 units, the 120th and 121st. A cut at 120
  // would split it, so the digest ends after 119.
  const task = dispatch({ prompt: `${"长".repeat(119)}𠮷的任务` });
  expect(task.taskId).toMatch(/^bg_[0-9a-f-]{36}$/);
  expect(task.read()).toMatchObject({ status: "running", promptDigest: "长".repeat(119) });
  // The running task is on disk already, so a restart can find it.
  expect(stored()).toEqual([task.read()]);
  expect(registry.markClaimed(task.taskId)).toEqual({ ok: false, reason: "not-completed" });

  await task.end({ status: "completed", content: "查完了" });
  expect(stored()).toMatchObject([{ status: "completed", result: { content: "查完了" } }]);
  expect(registry.cancel(task.taskId)).toEqual({ ok: false, reason: "already-terminal" });

  // Fetching a result twice is allowed; the second time is only marked as such.
  expect(registry.markClaimed(task.taskId)).toMatchObject({ ok: true, alreadyClaimed: false });
  expect(registry.markClaimed(task.taskId)).toMatchObject({
    ok: true,
    alreadyClaimed: true,
    record: { claimed: true },
  });
  expect(stored()[0]?.claimed).toBe(true);
  expect(registry.cancel("bg_gone")).toEqual({ ok: false, reason: "not-found" });
});

it("lets three tasks of a project run, however its path is written", async () => {
  const first = dispatch();
  // The trailing slash must not make it another project, or the limit could be passed by writing
  // the path differently.
  dispatch({ projectPath: `${projectPath}/` });
  dispatch();
  const refused = new BgCapacityError(projectPath, 3);
  expect(refused.message).toBe(`background task capacity reached for project "${projectPath}": 3/3 running`);
  expect(() => dispatch()).toThrow(refused);
  // Another project has its own count and may start although the first one is full.
  dispatch({ projectPath: join(home, "another") });

  await first.end({ status: "failed", error: "no model" });
  // A failed task frees its place. The four listed are the three first ones and this one; the
  // refused dispatch left no record.
  dispatch();
  expect(registry.listByProject(projectPath)).toHaveLength(4);
});

it("leaves nothing behind when the work cannot start", () => {
  const start = () => {
    throw new Error("no parent");
  };
  expect(() => dispatch({ start })).toThrow("no parent");
  expect(registry.listAll()).toEqual([]);
  // Not even the hidden folder was made, so nothing is written before the work has started.
  expect(readdirSync(projectPath)).toEqual([]);
});

it("only asks a task to stop, and records how it really ended", async () => {
  const task = dispatch();
  expect(registry.cancel(task.taskId)).toEqual({ ok: true });
  expect(task.isStopped()).toBe(true);
  // Cancelling only raises the signal. The status changes when the work itself reports its end.
  expect(task.read()?.status).toBe("running");
  await task.end({ status: "aborted" });
  expect(task.read()?.status).toBe("aborted");

  const broken = dispatch();
  // A rejected promise must end the task too, with the error's message kept.
  broken.fail(new Error("lost"));
  await vi.advanceTimersByTimeAsync(1);
  expect(broken.read()).toMatchObject({ status: "failed", error: "lost" });
});

it("gives up a task that never ends, but believes its late end", async () => {
  const [late, stopped] = [dispatch(), dispatch()];
  // Both tasks run out of time here, are told to stop and count as failed before their real end is
  // known.
  await vi.advanceTimersByTimeAsync(BG_TASK_TIMEOUT_MS);
  const error = "后台任务超过 30 分钟无终态，已按超时收尾（看门狗强制结算）";
  expect(late.isStopped()).toBe(true);
  expect(late.read()).toMatchObject({ status: "failed", error });

  await late.end({ status: "completed", content: "迟到的结果" });
  await stopped.end({ status: "aborted" });
  expect(stored()).toHaveLength(2);
  // The late result replaces the failure and clears its error. The aborted task below takes the
  // new status but keeps the timeout text, which says why it was stopped.
  expect(late.read()).toMatchObject({ status: "completed", error: undefined });
  expect(stopped.read()).toMatchObject({ status: "aborted", error });
});

it("does not bring a deleted project back when its task ends late", async () => {
  const task = dispatch();
  // Forgotten while its work still runs, so the end that follows finds no task to save.
  registry.forgetProject(projectPath);
  rmSync(projectPath, { recursive: true });
  await task.end({ status: "completed", content: "迟到的结果" });
  // Saving would have made the project folder anew, so an empty home proves that nothing was
  // written.
  expect(readdirSync(home)).toEqual([]);
  expect(registry.listByProject(projectPath)).toEqual([]);
});

it("forgets the oldest fetched results first, and none that nobody has fetched", async () => {
  const claimed = new Set([1, 4, 9]);
  // Twelve finished tasks, with `bg_0` the oldest; only 1, 4 and 9 have been fetched.
  store(Array.from({ length: 12 }, (_, at) => record(`bg_${at}`, { updatedAt: at + 1, claimed: claimed.has(at) })));
  registry.reconcileInterrupted(projectPath);
  const task = dispatch();
  const ids = () => stored().map(({ taskId }) => taskId);
  // Thirteen with the new one, and eleven are kept: the oldest fetched, 1 and 4, are gone, while
  // the older but unfetched 0 stays. The newest stands first.
  expect(ids()).toEqual([task.taskId, ...[11, 10, 9, 8, 7, 6, 5, 3, 2, 0].map((at) => `bg_${at}`)]);
  expect(registry.get("bg_4")).toBeUndefined();

  await task.end({ status: "aborted" });
  await dispatch().end({ status: "aborted" });
  // Now 9 is gone as well. Left are the nine that nobody has fetched and the two new ones.
  expect(ids()).toHaveLength(11);
  expect(ids()).not.toContain("bg_9");
});

it("brings back earlier tasks after a restart, without going on with any", () => {
  const running = { status: "running" } as const;
  const tasks = [record("bg_1"), record("bg_2", running), record("bg_3", { ...running, error: "旧" }), { taskId: "?" }];
  // Stored with a byte order mark and with a fourth element that is no valid record; neither may
  // cost the other three.
  store(`\ufeff${JSON.stringify(tasks)}`);
  const interrupted = registry.reconcileInterrupted(projectPath);
  // The restart text only fills an empty place: `bg_3` keeps the error it had.
  expect(interrupted).toMatchObject([
    { taskId: "bg_2", status: "interrupted", error: "应用重启时后台任务仍在运行——后台任务不跨重启续跑" },
    { taskId: "bg_3", status: "interrupted", error: "旧" },
  ]);
  expect(registry.listByParent("leader").map(({ taskId }) => taskId)).toEqual(["bg_1", "bg_2", "bg_3"]);
  // The file has the interrupted ones first, unlike the list above, which keeps the order in which
  // they were stored.
  expect(stored().map(({ status }) => status)).toEqual(["interrupted", "interrupted", "completed"]);
  expect(registry.markClaimed("bg_1").ok).toBe(true);
});

it("loses no earlier result when the author is quicker than the start-up", () => {
  store([record("bg_1")]);
  // Dispatched before `reconcileInterrupted`. The registry must read the file first, or its first
  // save would wipe out `bg_1`.
  const task = dispatch();
  expect(stored().map(({ taskId }) => taskId)).toEqual([task.taskId, "bg_1"]);
  // The new task is running in this very process, so it must not be taken for one that a restart
  // cut off.
  expect(registry.reconcileInterrupted(projectPath)).toEqual([]);
  expect(task.read()?.status).toBe("running");
});

it("finds the tasks of a moved project, and leaves those of a copied one to the original", () => {
  store([record("bg_1")]);
  const [copy, moved] = [join(home, "copy"), join(home, "moved")];
  // The copied file still names the original folder in its records. As that folder exists, the
  // tasks are its own and are not loaded for the copy.
  store(stored(), copy);
  registry.reconcileInterrupted(copy);
  expect(registry.listAll()).toEqual([]);

  // After the rename the recorded folder is gone, so the same records now count as those of the
  // moved project.
  renameSync(projectPath, moved);
  registry.reconcileInterrupted(moved);
  expect(registry.listByProject(moved)).toMatchObject([{ taskId: "bg_1" }]);
});

// The first text is valid JSON but no array, the second is no JSON at all.
it.each(["{}", "[{"])("keeps a file that cannot be used beside the new one: %s", (text) => {
  store(text);
  expect(registry.reconcileInterrupted(projectPath)).toEqual([]);
  // Looking at the file at start-up must leave it as it was; only the first save puts it aside.
  expect(readFileSync(file(), "utf8")).toBe(text);

  const task = dispatch();
  dispatch();
  expect(stored()).toHaveLength(2);
  expect(stored()[0]?.taskId).toBe(task.taskId);
  const aside = readdirSync(join(projectPath, ".brimel")).filter((name) => name.includes(".unusable-"));
  // Two tasks were saved, yet one file was set aside, with its text unchanged: the second save
  // found a usable file.
  expect(aside.map((name) => readFileSync(join(projectPath, ".brimel", name), "utf8"))).toEqual([text]);
});
