import type { RuntimeEventPayload } from "@tessary/shared-contracts";

/** Work that ended outside a turn and that the leader is to report in its own words. */
export interface LeaderEventInput {
  /** Also the kind of the message that is appended. */
  kind: "chain_completed_event" | "bg_completed_event";
  userContent: string;
  /** The run's or the task's id: an event is told once. */
  dedupeKey: string;
  /** Only of background tasks; without it an event cannot wait for a busy leader. */
  bgInfo?: BgCompletedInfo;
  logMeta?: Record<string, unknown>;
}

export interface BgCompletedInfo {
  taskId: string;
  role: string;
  childSessionId: string;
  /** The beginning of the task's prompt. */
  digest: string;
  error?: string;
}

/** The facts of a chapter run that went on after the author's decision and came to its end. */
export interface ChainCompletedPayload {
  runId: string;
  chapterTitle?: string;
  chapterId?: string;
  wordCount?: number;
  routeDecision?: string;
  routeReason?: string;
  reviewVerdict?: string;
  /** The text stands in the chapters folder. */
  chapterPersisted?: boolean;
  /** The text waits for the author's yes. */
  acceptPendingReview?: boolean;
  acceptSkipReason?: string;
  storySyncPatchCount?: number;
  /** Fields that took the patches at once. */
  storySyncLandedFields?: string[];
  arcBeatCount?: number;
  derivationStale?: boolean;
  /** The self-review came to its last lap without agreement. */
  loopUnconverged?: boolean;
  errors?: string[];
}

/** Sends events that belong to no request of the window. */
export type RuntimeEventPump = (sessionId: string, event: RuntimeEventPayload) => void;
