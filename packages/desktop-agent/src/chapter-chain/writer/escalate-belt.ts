import type { ResearchBrief, ResearchBriefDeviation, VerificationVerdict } from "@tessary/shared-contracts";

/** What the check of a research brief comes to. */
export interface VerificationOutcome {
  kind: "pass" | "gaps" | "escalate";
  verdict?: VerificationVerdict;
  /** The brief passed without a check, because the check itself failed. */
  degraded?: true;
}

/** A contradiction, or a departure from the plan that the author has not approved, is theirs to decide, whatever the check says. */
export function applyEscalateBelt(
  { issues, deviations }: ResearchBrief,
  outcome: VerificationOutcome,
  approvedDeviations: readonly ResearchBriefDeviation[] = [],
): VerificationOutcome {
  const isApproved = ({ scene_ref, plan_says }: ResearchBriefDeviation) =>
    approvedDeviations.some((approved) => approved.scene_ref === scene_ref && approved.plan_says === plan_says);
  const isAlarming = issues.some(({ severity }) => severity === "contradiction") || !deviations.every(isApproved);
  if (!isAlarming || outcome.kind === "escalate") return outcome;
  const { verdict } = outcome;
  return { kind: "escalate", ...(verdict && { verdict }) };
}
