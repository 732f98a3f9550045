import { type PermissionMode, recordOf } from "@tessary/shared-contracts";
import { SUPPLEMENTED_KEY } from "../chapter-runs/chain-start";
import type { CheckpointDecision, CheckpointPolicy, CheckpointStage, RunSnapshot } from "../contracts/chapter-chain";

const POLICIES: ReadonlyMap<string, CheckpointPolicy> = new Map<PermissionMode, CheckpointPolicy>([
  ["auto", { pauseStages: [], escalateMode: "auto-trust" }],
  ["suggest", { pauseStages: ["final"], escalateMode: "ask" }],
  ["readonly", { pauseStages: ["brief", "final"], escalateMode: "ask" }],
]);

/** Where a chapter run waits for the author, by how much the author lets the session do alone. */
export function deriveCheckpointPolicy(mode: string): CheckpointPolicy | undefined {
  return POLICIES.get(mode);
}

export function decideCheckpointPause(
  stage: CheckpointStage,
  { artifacts }: RunSnapshot,
  policy?: CheckpointPolicy,
): CheckpointDecision {
  if (stage === "revision-guard") {
    const isOpenViolation = recordOf(artifacts.revision_guard)?.verdict === "soft-violation";
    return pauseIf(isOpenViolation && policy?.escalateMode !== "auto-trust");
  }
  // Nothing was written: the research waits for an answer that only the author can give.
  const isSuspended = stage === "draft" && Object.hasOwn(recordOf(artifacts.research_brief) ?? {}, "suspended");
  return pauseIf(isSuspended || policy?.pauseStages.includes(stage) === true);
}

/** Whether the author, having let an escalated text pass, gets to see it once more before it is final. */
export function isFinalReviewToCome({ artifacts, escalatePause }: RunSnapshot, policy?: CheckpointPolicy): boolean {
  const isOpen = escalatePause === true && !Object.hasOwn(artifacts, SUPPLEMENTED_KEY);
  return isOpen && policy?.pauseStages.includes("final") === true;
}

function pauseIf(isPause: boolean): CheckpointDecision {
  return { action: isPause ? "pause" : "continue" };
}
