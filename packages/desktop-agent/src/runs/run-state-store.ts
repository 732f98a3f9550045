import type { RunSnapshot } from "../contracts/chapter-chain";
import type { RunCheckpoint, RunStateSnapshot } from "../contracts/run-state";
import { createAbortError } from "./abort";

/** Callers across the message boundary know it by how its message begins. */
export class SessionRunAlreadyActiveError extends Error {
  override readonly name = "SessionRunAlreadyActiveError";

  constructor(readonly sessionId: string) {
    super(`run already active for session "${sessionId}"`);
  }
}

interface ActiveRun {
  controller: AbortController;
  /** Stops listening to the caller's signal, which may outlive the run. */
  detach: () => void;
}

/**
 * Sees to it that a session has one run at a time, and remembers how the last one went. Whoever calls `beginRun` ends
 * the run with exactly one of `completeRun`, `failRun` and `markAborted`, also after an `abortRun` from outside.
 */
export class RunStateStore {
  private readonly snapshots = new Map<string, RunStateSnapshot>();
  private readonly activeRuns = new Map<string, ActiveRun>();

  /** The returned signal fires on `abortRun` and when the caller's own signal does. */
  beginRun(sessionId: string, externalAbort?: AbortSignal): AbortSignal {
    if (this.activeRuns.has(sessionId) || this.getSnapshot(sessionId)?.status === "running") {
      throw new SessionRunAlreadyActiveError(sessionId);
    }
    const controller = new AbortController();
    const follow = () => controller.abort(externalAbort?.reason);
    if (externalAbort?.aborted) follow();
    else externalAbort?.addEventListener("abort", follow, { once: true });

    this.activeRuns.set(sessionId, { controller, detach: () => externalAbort?.removeEventListener("abort", follow) });
    this.change(sessionId, { status: "running", startedAt: Date.now(), error: undefined, checkpoint: undefined });
    return controller.signal;
  }

  completeRun(sessionId: string): void {
    this.endRun(sessionId, { status: "completed", error: undefined });
  }

  failRun(sessionId: string, error: string): void {
    this.endRun(sessionId, { status: "error", error });
  }

  markAborted(sessionId: string, reason = "aborted"): void {
    this.endRun(sessionId, { status: "aborted", error: undefined, checkpoint: checkpointOf(sessionId, reason) });
  }

  /** Signals the run, which then winds down on its own and stays registered until its owner ends it. */
  abortRun(sessionId: string): boolean {
    const run = this.activeRuns.get(sessionId);
    if (!run) return false;
    this.change(sessionId, { status: "aborted", error: undefined, checkpoint: checkpointOf(sessionId, "aborted") });
    run.controller.abort(createAbortError());
    return true;
  }

  /** The sessions at work, those included that were told to stop. */
  activeSessionIds(): string[] {
    return [...this.activeRuns.keys()];
  }

  resumeRun(sessionId: string): RunCheckpoint | undefined {
    const checkpoint = this.getSnapshot(sessionId)?.checkpoint;
    if (checkpoint) this.change(sessionId, { status: "idle", error: undefined });
    return checkpoint;
  }

  getSnapshot(sessionId: string): RunStateSnapshot | undefined {
    return this.snapshots.get(sessionId);
  }

  /** Keeps the very record: the chapter chain goes on changing it, and a pause is marked after this call. */
  setChainSnapshot(sessionId: string, chainSnapshot: RunSnapshot): void {
    this.change(sessionId, { chainSnapshot });
  }

  getChainSnapshot(sessionId: string): RunSnapshot | undefined {
    return this.getSnapshot(sessionId)?.chainSnapshot;
  }

  clearChainSnapshot(sessionId: string): boolean {
    if (!this.getChainSnapshot(sessionId)) return false;
    this.change(sessionId, { chainSnapshot: undefined });
    return true;
  }

  private endRun(sessionId: string, end: Partial<RunStateSnapshot>): void {
    this.activeRuns.get(sessionId)?.detach();
    this.activeRuns.delete(sessionId);
    this.change(sessionId, end);
  }

  /** Always a new record: those who hold the former one keep what they saw. */
  private change(sessionId: string, changes: Partial<RunStateSnapshot>): void {
    const former = this.snapshots.get(sessionId) ?? { sessionId, status: "idle" };
    this.snapshots.set(sessionId, { ...former, ...changes, updatedAt: Date.now() });
  }
}

function checkpointOf(sessionId: string, reason: string): RunCheckpoint {
  return { sessionId, stage: "loop", createdAt: Date.now(), reason };
}

const defaultRunStateStore = new RunStateStore();

/** The process's one store, for whoever is given no other. */
export function getDefaultRunStateStore(): RunStateStore {
  return defaultRunStateStore;
}
