import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { BgTaskNotify, BgTaskRecord } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { BgTaskHandle, BgTaskOutcome } from "../contracts/background-task";
import { normalizeProjectKey } from "../files/project-key";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { bgTaskDigest } from "./digest-line";
import { bgTasksFilePath, loadBgTaskRecords, saveBgTaskRecords, setAsideBgTasksFile } from "./task-file";

export const MAX_BG_PER_PROJECT = 3;
export const BG_TASK_RECORD_CAP = 10;
export const BG_TASK_TIMEOUT_MS = 30 * 60 * 1000;

export class BgCapacityError extends Error {
  override readonly name = "BgCapacityError";

  constructor(
    readonly projectPath: string,
    readonly runningCount: number,
    readonly limit = MAX_BG_PER_PROJECT,
  ) {
    super(`background task capacity reached for project "${projectPath}": ${runningCount}/${limit} running`);
  }
}

export interface BgTaskDispatch {
  parentSessionId: string;
  projectPath: string;
  role: string;
  prompt: string;
  notify: BgTaskNotify;
  /** Starts the work and returns at once. What it throws goes to the dispatcher, and no task remains. */
  start(task: { taskId: string; signal: AbortSignal }): { childSessionId: string; outcome: Promise<BgTaskOutcome> };
}

export type CancelResult = { ok: true } | { ok: false; reason: "not-found" | "already-terminal" };
export type ClaimResult =
  | { ok: true; alreadyClaimed: boolean; record: BgTaskRecord }
  | { ok: false; reason: "not-found" | "not-completed" };

/** What only a running task has. */
interface LiveTask {
  controller: AbortController;
  watchdog: NodeJS.Timeout;
}

/**
 * Keeps the books of the work that goes on beside the conversations. It neither runs the work nor tells anybody of its
 * end. The records in memory are the truth; each project's file repeats its own.
 */
export class BgTaskRegistry {
  /** In the order of their registration, those of earlier runs of the application first. */
  private readonly records = new Map<string, BgTaskRecord>();
  private readonly liveTasks = new Map<string, LiveTask>();
  /** Projects whose file has been read, or was never there. */
  private readonly knownFiles = new Set<string>();

  dispatchBg({ parentSessionId, projectPath, role, prompt, notify, start }: BgTaskDispatch): BgTaskHandle {
    const runningCount = this.listByProject(projectPath).filter(isRunning).length;
    if (runningCount >= MAX_BG_PER_PROJECT) throw new BgCapacityError(projectPath, runningCount);

    const taskId = `bg_${randomUUID()}`;
    const controller = new AbortController();
    const { childSessionId, outcome } = start({ taskId, signal: controller.signal });

    // The author can be quicker than the start-up: earlier results must be in memory before the file is written.
    if (!this.knownFiles.has(normalizeProjectKey(projectPath))) this.reconcileInterrupted(projectPath);

    const now = Date.now();
    this.records.set(taskId, {
      taskId,
      parentSessionId,
      childSessionId,
      role,
      projectPath,
      promptDigest: bgTaskDigest(prompt),
      status: "running",
      startedAt: now,
      updatedAt: now,
      notify,
    });
    const watchdog = setTimeout(() => this.giveUp(taskId), BG_TASK_TIMEOUT_MS);
    watchdog.unref();
    this.liveTasks.set(taskId, { controller, watchdog });
    this.persistProject(projectPath);

    outcome.then(
      (ended) => this.settleTask(taskId, ended),
      (error) => this.settleTask(taskId, { status: "failed", error: errorMessage(error) }),
    );
    return { taskId, childSessionId, role, status: "running" };
  }

  get(taskId: string): BgTaskRecord | undefined {
    return this.records.get(taskId);
  }

  listByParent(parentSessionId: string): BgTaskRecord[] {
    return this.listAll().filter((record) => record.parentSessionId === parentSessionId);
  }

  listByProject(projectPath: string): BgTaskRecord[] {
    const project = normalizeProjectKey(projectPath);
    return this.listAll().filter((record) => normalizeProjectKey(record.projectPath) === project);
  }

  listAll(): BgTaskRecord[] {
    return [...this.records.values()];
  }

  /** Only signals: the task reads "running" until its work has wound down. */
  cancel(taskId: string): CancelResult {
    const record = this.records.get(taskId);
    if (!record) return { ok: false, reason: "not-found" };
    if (!isRunning(record)) return { ok: false, reason: "already-terminal" };
    this.liveTasks.get(taskId)?.controller.abort(createAbortError());
    return { ok: true };
  }

  markClaimed(taskId: string): ClaimResult {
    const record = this.records.get(taskId);
    if (!record) return { ok: false, reason: "not-found" };
    if (record.status !== "completed") return { ok: false, reason: "not-completed" };
    const claimed = this.change(record, { claimed: true });
    return { ok: true, alreadyClaimed: record.claimed === true, record: claimed };
  }

  /** Brings back what an earlier run of the application stored. Work that it left running never goes on. */
  reconcileInterrupted(projectPath: string): BgTaskRecord[] {
    const stored = loadBgTaskRecords(projectPath);
    if (!stored) return [];
    const project = normalizeProjectKey(projectPath);
    this.knownFiles.add(project);

    const interrupted: BgTaskRecord[] = [];
    for (const record of stored) {
      if (this.liveTasks.has(record.taskId)) continue;
      // A copied project brings the tasks of its original along, a moved one its own under the former path.
      const isElsewhere = normalizeProjectKey(record.projectPath) !== project;
      if (isElsewhere && existsSync(bgTasksFilePath(record.projectPath))) continue;

      const restored = { ...record, projectPath };
      if (isRunning(restored)) {
        restored.status = "interrupted";
        restored.updatedAt = Date.now();
        restored.error ??= "应用重启时后台任务仍在运行——后台任务不跨重启续跑";
        interrupted.push(restored);
      }
      this.records.set(restored.taskId, restored);
    }
    if (interrupted.length > 0) {
      this.persistProject(projectPath);
      const count = interrupted.length;
      logger.info({ projectPath, count }, "bg-tasks: reconciled in-flight bg tasks to interrupted after restart");
    }
    return interrupted;
  }

  /** After the project was deleted: a late end must not bring its folder back, nor show in a new project of its name. */
  forgetProject(projectPath: string): void {
    for (const { taskId } of this.listByProject(projectPath)) {
      this.dropLiveTask(taskId);
      this.records.delete(taskId);
    }
    this.knownFiles.delete(normalizeProjectKey(projectPath));
  }

  /** The last end wins: work that the watchdog gave up may still arrive. */
  private settleTask(taskId: string, outcome: BgTaskOutcome): void {
    this.dropLiveTask(taskId);
    const record = this.records.get(taskId);
    if (!record) return;
    const { status } = outcome;
    if (status === "completed") this.change(record, { status, result: { content: outcome.content }, error: undefined });
    else if (status === "failed") this.change(record, { status, error: outcome.error });
    else this.change(record, { status });
  }

  private dropLiveTask(taskId: string): void {
    clearTimeout(this.liveTasks.get(taskId)?.watchdog);
    this.liveTasks.delete(taskId);
  }

  /** Work that never ends would hold its project's place for good. */
  private giveUp(taskId: string): void {
    const { role, projectPath } = this.records.get(taskId) ?? {};
    logger.warn(
      { taskId, role, projectPath, timeoutMs: BG_TASK_TIMEOUT_MS },
      "bg-tasks: task exceeded watchdog timeout → settle failed (stuck slot protection, CR-6)",
    );
    this.liveTasks.get(taskId)?.controller.abort(createAbortError());
    const minutes = BG_TASK_TIMEOUT_MS / 60_000;
    const error = `后台任务超过 ${minutes} 分钟无终态，已按超时收尾（看门狗强制结算）`;
    this.settleTask(taskId, { status: "failed", error });
  }

  /** Whoever holds the former record keeps what they saw. */
  private change(record: BgTaskRecord, changes: Partial<BgTaskRecord>): BgTaskRecord {
    const changed = { ...record, ...changes, updatedAt: Date.now() };
    this.records.set(record.taskId, changed);
    this.persistProject(record.projectPath);
    return changed;
  }

  private persistProject(projectPath: string): void {
    const records = this.listByProject(projectPath);
    const { kept, evicted } = applyBgTaskRecordCap(records.filter((record) => !isRunning(record)));
    for (const { taskId, role } of evicted) {
      this.records.delete(taskId);
      logger.warn(
        { taskId, role, projectPath },
        "bg-tasks: evicted claimed terminal record (LRU cap) — unclaimed records are never evicted (CR-2)",
      );
    }
    if (kept.length > BG_TASK_RECORD_CAP) {
      logger.warn(
        { projectPath, count: kept.length, cap: BG_TASK_RECORD_CAP },
        "bg-tasks: unclaimed terminal records exceed cap — kept all (results must not be lost, CR-2)",
      );
    }
    try {
      const project = normalizeProjectKey(projectPath);
      if (!this.knownFiles.has(project)) setAsideBgTasksFile(projectPath);
      this.knownFiles.add(project);
      saveBgTaskRecords(projectPath, [...records.filter(isRunning), ...kept]);
    } catch (error) {
      const failed = "bg-tasks: failed to persist bg-tasks.json (in-memory registry unaffected)";
      logger.warn({ projectPath, err: errorMessage(error) }, failed);
    }
  }
}

/** Lets the oldest go, but only those whose result has been fetched. Both lists are sorted, the last changed first. */
export function applyBgTaskRecordCap(terminal: readonly BgTaskRecord[]): {
  kept: BgTaskRecord[];
  evicted: BgTaskRecord[];
} {
  const sorted = terminal.toSorted((one, other) => other.updatedAt - one.updatedAt);
  const overflow = Math.max(0, sorted.length - BG_TASK_RECORD_CAP);
  const claimed = sorted.filter((record) => record.claimed);
  const evicted = claimed.slice(Math.max(0, claimed.length - overflow));
  return { kept: sorted.filter((record) => !evicted.includes(record)), evicted };
}

function isRunning({ status }: BgTaskRecord): boolean {
  return status === "running";
}

const defaultBgTaskRegistry = new BgTaskRegistry();

/** The process's one registry. */
export function getBgTaskRegistry(): BgTaskRegistry {
  return defaultBgTaskRegistry;
}

export function cancelBgTasksForParent(parentSessionId: string): number {
  return cancelAll(defaultBgTaskRegistry.listByParent(parentSessionId));
}

export function cancelBgTasksForChildSession(childSessionId: string): number {
  return cancelAll(defaultBgTaskRegistry.listAll().filter((record) => record.childSessionId === childSessionId));
}

export function cancelBgTasksForProject(projectPath: string): number {
  return cancelAll(defaultBgTaskRegistry.listByProject(projectPath));
}

/** How many were told to stop. */
function cancelAll(records: readonly BgTaskRecord[]): number {
  return records.filter(({ taskId }) => defaultBgTaskRegistry.cancel(taskId).ok).length;
}
