import type { DeconJobStatus } from "@tessary/shared-contracts";

const TRANSITIONS = {
  start: { from: ["pending", "paused"], to: "running" },
  /** A start after a failure or at a cap, or once the text is again the one that the job has read. */
  retry: { from: ["failed", "capped", "stale"], to: "running" },
  pause: { from: ["running"], to: "paused" },
  cap: { from: ["running"], to: "capped" },
  fail: { from: ["running"], to: "failed" },
  finish: { from: ["running"], to: "done" },
  /** A start or a pass has met another text than the one that the job has read. */
  stale: { from: ["pending", "running", "paused", "capped", "done"], to: "stale" },
  cancel: { from: ["pending", "running", "paused", "capped"], to: "cancelled" },
  "confirm-rerun": { from: ["pending", "running", "paused", "capped", "failed", "done", "stale"], to: "pending" },
} as const satisfies Record<string, { from: readonly DeconJobStatus[]; to: DeconJobStatus }>;

export type DeconJobAction = keyof typeof TRANSITIONS;

export const DECON_JOB_TRANSITIONS: Readonly<
  Record<DeconJobAction, { from: readonly DeconJobStatus[]; to: DeconJobStatus }>
> = TRANSITIONS;

export type DeconJobTransition =
  | { ok: true; status: DeconJobStatus }
  | { ok: false; error: "invalid-transition"; from: DeconJobStatus; action: DeconJobAction };

export function applyDeconJobTransition(from: DeconJobStatus, action: DeconJobAction): DeconJobTransition {
  const { from: allowed, to } = DECON_JOB_TRANSITIONS[action];
  return allowed.includes(from) ? { ok: true, status: to } : { ok: false, error: "invalid-transition", from, action };
}
