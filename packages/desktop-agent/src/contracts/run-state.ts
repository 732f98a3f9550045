import type { RunSnapshot } from "./chapter-chain";

/** Where an aborted run stopped. */
export interface RunCheckpoint {
  sessionId: string;
  stage: "loop";
  createdAt: number;
  reason: string;
}

/** How the last run of a session stands. */
export interface RunStateSnapshot {
  sessionId: string;
  status: "running" | "completed" | "error" | "aborted" | "idle";
  /** Absent when the session never ran and only holds a chapter run. */
  startedAt?: number;
  updatedAt: number;
  error?: string;
  checkpoint?: RunCheckpoint;
  /** The paused or last chapter run that was started from this session: the engine's own record, not a copy. */
  chainSnapshot?: RunSnapshot;
}
