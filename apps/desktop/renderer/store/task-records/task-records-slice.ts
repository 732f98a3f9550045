/*
 * Runs long operations for pages, keeps the open project's list of them and mirrors each change to
 * the desktop's storage. A submitted task enters the list and the storage at once, and `settle`
 * records its outcome later, unless it was cancelled first. The map of controllers decides which
 * of the two came first, while two counters keep a slow read from replacing a newer list. Writes
 * to storage are not awaited, so the list never waits for them.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { type BackgroundTask, fromStored, persistTask } from "./stored-tasks";

export type { BackgroundTask } from "./stored-tasks";

export interface BackgroundTaskInput {
  type: string;
  label: string;
  /** What it resolves to is the task's result. */
  execute(signal: AbortSignal): Promise<unknown>;
}

/** Long operations that pages started and let run on their own. The agents' background tasks are others. */
export interface BackgroundTasksSlice {
  /** Those of the open project, newest first. */
  bgTasks: BackgroundTask[];
  loadBgTasks(): Promise<void>;
  /** Starts the task and gives its id. It goes on when another project opens, and is stored with the one it began in. */
  submitBgTask(task: BackgroundTaskInput): string;
  cancelBgTask(taskId: string): void;
  dismissBgTask(taskId: string): void;
  clearFinishedBgTasks(): void;
}

/**
 * Limits both the list and the read. A task that is cut from the list runs on and is still stored
 * when it ends.
 */
const MAX_HISTORY = 50;

export const createBackgroundTasksSlice: CreateSlice<BackgroundTasksSlice> = (set, get, desktop) => {
  // Holds a controller for as long as its task is neither settled nor cancelled. A project reset
  // leaves it alone, so tasks go on.
  const controllers = new Map<string, AbortController>();
  let lastNumber = 0;
  // The counter keeps two tasks of the same millisecond apart: `bgt_5000_1` and `bgt_5000_2`.
  const nextId = () => `bgt_${Date.now()}_${++lastNumber}`;

  let newestLoad = 0;
  registerProjectReset(() => {
    // Makes every load under way outdated, so that it cannot fill the list just emptied.
    newestLoad += 1;
    set({ bgTasks: [] });
  });

  const openProjectId = () => get().currentProject?.projectId;

  // Counts the window's own changes to the list. Loads and resets do not raise it.
  let changes = 0;
  function change(changed: (tasks: BackgroundTask[]) => BackgroundTask[]) {
    changes += 1;
    set(({ bgTasks }) => ({ bgTasks: changed(bgTasks) }));
  }
  const replace = (task: BackgroundTask) =>
    change((tasks) => tasks.map((other) => (other.id === task.id ? task : other)));

  function settle(task: BackgroundTask, outcome: Partial<BackgroundTask>, projectId: string | undefined) {
    // A cancelled task is settled already.
    if (!controllers.delete(task.id)) return;
    const settled = { ...task, ...outcome, updatedAt: new Date().toISOString() };
    // The list belongs to the open project. In any other, the outcome goes to storage alone.
    if (openProjectId() === projectId) replace(settled);
    void persistTask(desktop, settled, projectId);
  }

  function forget(tasks: readonly BackgroundTask[]) {
    const ids = new Set(tasks.map(({ id }) => id));
    change((all) => all.filter(({ id }) => !ids.has(id)));
    for (const id of ids) {
      desktop
        .deleteTask(id)
        .catch((error) => console.warn(`[background-tasks] "${id}" was not deleted:`, errorMessage(error)));
    }
  }

  async function readTasks(projectId: string): Promise<BackgroundTask[]> {
    // What the window changed meanwhile is missing in the answer.
    for (;;) {
      const before = changes;
      const stored = await desktop.listTasks(projectId, MAX_HISTORY);
      // If a task is submitted during the wait, `changes` goes from 4 to 5, and the answer is
      // thrown away and asked for again.
      if (before === changes) return stored.map(fromStored);
    }
  }

  return {
    bgTasks: [],

    async loadBgTasks() {
      newestLoad += 1;
      const load = newestLoad;
      const isStillOpen = stillOpen(get);
      const projectId = openProjectId();
      let bgTasks: BackgroundTask[] = [];
      try {
        if (projectId) bgTasks = await readTasks(projectId);
      } catch (error) {
        console.warn("[loadBgTasks]", errorMessage(error));
      }
      // Of two overlapping loads only the later one may write. Without a project, or after a
      // failed read, the list becomes empty.
      if (load === newestLoad && isStillOpen()) set({ bgTasks });
    },

    submitBgTask({ type, label, execute }) {
      const now = new Date().toISOString();
      const task: BackgroundTask = { id: nextId(), type, label, status: "running", createdAt: now, updatedAt: now };
      // Remembered from the start, because another project may be open when the task ends.
      const projectId = openProjectId();
      change((tasks) => [task, ...tasks].slice(0, MAX_HISTORY));
      void persistTask(desktop, task, projectId);

      const controller = new AbortController();
      controllers.set(task.id, controller);
      // Also when it throws before its first wait.
      const ended = (async () => execute(controller.signal))();
      ended.then(
        (result) => settle(task, { status: "completed", result }, projectId),
        (error) => settle(task, { status: "failed", error: errorMessage(error) }, projectId),
      );
      return task.id;
    },

    cancelBgTask(taskId) {
      // Aborting only signals the function, which may still finish. Removing the controller is
      // what makes `settle` ignore that ending.
      controllers.get(taskId)?.abort();
      controllers.delete(taskId);
      const task = get().bgTasks.find(({ id }) => id === taskId);
      if (task?.status !== "running") return;
      const cancelled: BackgroundTask = { ...task, status: "cancelled", updatedAt: new Date().toISOString() };
      replace(cancelled);
      void persistTask(desktop, cancelled, openProjectId());
    },

    // Filtered from the list first, so an id that is not in it deletes nothing.
    dismissBgTask: (taskId) => forget(get().bgTasks.filter(({ id }) => id === taskId)),
    clearFinishedBgTasks: () => forget(get().bgTasks.filter(({ status }) => status !== "running")),
  };
};
