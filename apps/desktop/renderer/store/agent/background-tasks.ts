/*
 * Fetches the open project's background tasks from the main process and merges them into the store
 * under their child session. A failed request goes to the console and leaves the store as it was.
 * Interrupted tasks are then counted and told in one toast per project path.
 */
import { type BgTaskRecord, errorMessage } from "@tessary/shared-contracts";
import type { BgTaskEntry } from "../../agent-panel/records";
import { translate } from "../../locales/translate";
import { stillOpen } from "../project/still-open";
import { useToastStore } from "../toasts";
import type { SessionParts } from "./session-parts";

export interface BackgroundTaskActions {
  /** The open project's child agents, also those of earlier runs of the application. */
  loadAgentBgTasks(): Promise<void>;
}

const INTERRUPTED_TOAST_MS = 6000;

/** Projects whose author has been told of tasks that the last exit cut off. Once a window is enough. */
const interruptedToastShownByProject = new Set<string>();

export const createBackgroundTaskActions = ({ set, get, desktop }: SessionParts): BackgroundTaskActions => ({
  async loadAgentBgTasks() {
    const path = get().currentProject?.path;
    if (!path) return;
    // Made before the request and asked after it, so an answer that arrives after the project was
    // left is dropped.
    const isStillOpen = stillOpen(get);
    let tasks: BgTaskRecord[];
    try {
      ({ tasks } = await desktop.listAgentBgTasks(path));
    } catch (error) {
      console.warn("[loadAgentBgTasks]", errorMessage(error));
      return;
    }
    if (!isStillOpen()) return;

    // Should two tasks name the same child session, the later one in the list wins.
    const entries = Object.fromEntries(tasks.map((task) => [task.childSessionId, entryOf(task)]));
    if (tasks.length > 0) {
      set(({ bgTasksByChildSession }) => ({ bgTasksByChildSession: { ...bgTasksByChildSession, ...entries } }));
    }
    const count = tasks.filter(({ status }) => status === "interrupted").length;
    // The path is noted only when there is something to tell, so a load without interrupted tasks
    // does not use up the toast.
    if (count === 0 || interruptedToastShownByProject.has(path)) return;
    interruptedToastShownByProject.add(path);
    const message = translate(get().resolvedLocale, "agent.bgTaskInterruptedToast", { count });
    useToastStore.getState().showToast(message, "warning", INTERRUPTED_TOAST_MS);
  },
});

/**
 * Takes out `result` and `claimed`, and renames the digest. A digest or error that is falsy leaves
 * no key at all.
 */
const entryOf = ({ promptDigest, result: _, claimed: __, error, ...task }: BgTaskRecord): BgTaskEntry => ({
  ...task,
  ...(promptDigest && { digest: promptDigest }),
  ...(error && { error }),
});
