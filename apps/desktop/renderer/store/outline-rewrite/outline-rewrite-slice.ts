import type { CreateSlice } from "../create-slice";

export interface RewriteRequest {
  projectId: string;
  targetId: string;
  assetIds: string[];
  type: string;
  name: string;
  description: string;
  input: string;
}

export interface RewriteResult {
  /** Anything but these two: still at work. */
  status: "completed" | "failed" | (string & {});
  outputPayload?: { operations?: unknown[] };
}

/** The service that rewrites passages of the outline. */
export interface TaskAdapter {
  submitTask(request: RewriteRequest): Promise<{ taskId: string }>;
  getTaskResult(taskId: string): Promise<RewriteResult>;
}

/** Rewrites a passage of the outline as the author asks. Without an adapter nothing happens. */
export interface TasksSlice {
  taskAdapter: TaskAdapter | null;
  /** `result` is missing until the service was asked for it once. */
  currentTask: { request: RewriteRequest; result?: RewriteResult } | null;
  /** The operations of accepted results, in the order of their acceptance. */
  acceptedPatches: unknown[];

  setTaskAdapter(adapter: TaskAdapter | null): void;
  /** Resolves when the task has ended or was cancelled. Rejects when the service fails. */
  submitRewrite(instruction: string): Promise<void>;
  cancelPolling(): void;
  acceptTaskResult(): void;
}

const POLL_MS = 100;

export const createTasksSlice: CreateSlice<TasksSlice> = (set, get) => {
  let polling: AbortController | undefined;

  async function poll(adapter: TaskAdapter, request: RewriteRequest, { signal }: AbortController) {
    const { taskId } = await adapter.submitTask(request);
    if (signal.aborted) return;
    set({ currentTask: { request } });
    while (!signal.aborted) {
      const result = await adapter.getTaskResult(taskId);
      if (signal.aborted) return;
      set({ currentTask: { request, result } });
      if (result.status === "completed" || result.status === "failed") return;
      await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    }
  }

  return {
    taskAdapter: null,
    currentTask: null,
    acceptedPatches: [],

    setTaskAdapter: (taskAdapter) => set({ taskAdapter }),

    async submitRewrite(instruction) {
      const { taskAdapter, currentProject } = get();
      if (!taskAdapter || !currentProject?.projectId) return;
      get().cancelPolling();
      const own = new AbortController();
      polling = own;
      const request: RewriteRequest = {
        projectId: currentProject.projectId,
        targetId: "act_1",
        assetIds: [],
        type: "outline.rewrite",
        name: "Rewrite Current Passage",
        description: instruction,
        input: instruction,
      };
      try {
        await poll(taskAdapter, request, own);
      } finally {
        if (polling === own) polling = undefined;
      }
    },

    cancelPolling() {
      polling?.abort();
      polling = undefined;
    },

    acceptTaskResult() {
      const operations = get().currentTask?.result?.outputPayload?.operations;
      if (operations) set({ acceptedPatches: [...get().acceptedPatches, ...operations], currentTask: null });
    },
  };
};
