import type { BatchKind, BatchRunState, SessionMessage } from "@tessary/shared-contracts";
import { normalizeProjectKey } from "../files/project-key";
import { findActiveBatchRun } from "./batch-file";

interface BatchStamp {
  batchId: string;
  kind: BatchKind;
  /** The only session whose messages are stamped; without one, any of the project. */
  sessionId?: string;
}

/** By project. They end with the process: the next turn of the leader reads the batch from its file again. */
const activeStamps = new Map<string, BatchStamp>();

export function setActiveBatchStamp(projectPath: string, batchId: string, sessionId?: string): void {
  activeStamps.set(normalizeProjectKey(projectPath), { batchId, kind: "progress", sessionId: sessionId || undefined });
}

/** What is said from now on in this turn is the batch's closing report. */
export function markBatchStampReport(projectPath: string, batchId: string, sessionId?: string): void {
  activeStamps.set(normalizeProjectKey(projectPath), { batchId, kind: "report", sessionId: sessionId || undefined });
}

export function clearActiveBatchStamp(projectPath: string): void {
  activeStamps.delete(normalizeProjectKey(projectPath));
}

/**
 * At the start of a leader's turn. The stamp goes to the owner of the batch: a session that finds one left behind is
 * stamped only once it has taken the batch over.
 */
export function syncActiveBatchStamp(projectPath: string, sessionId?: string): BatchRunState | undefined {
  const active = findActiveBatchRun(projectPath, sessionId);
  if (active) {
    setActiveBatchStamp(projectPath, active.batchId, active.sessionId);
    return active;
  }
  const owner = activeStamps.get(normalizeProjectKey(projectPath))?.sessionId;
  if (!owner || !sessionId || owner === sessionId) clearActiveBatchStamp(projectPath);
  return undefined;
}

/** The panel folds the messages of a batch into one group by these tags. A tag is never overwritten. */
export function stampBatchOnMessage(projectPath: string, sessionId: string, message: SessionMessage): void {
  const stamp = activeStamps.get(normalizeProjectKey(projectPath));
  if (!stamp || (stamp.sessionId && stamp.sessionId !== sessionId)) return;
  if ((message.role !== "assistant" && message.role !== "tool") || message.batchId) return;
  message.batchId = stamp.batchId;
  message.batchKind = stamp.kind;
}
