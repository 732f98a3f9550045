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
  const isAlarming =
    issues.some(({ severity }) => severity === "contradiction") ||
    !deviations.every((deviation) => isAmong(deviation, approvedDeviations));
  if (!isAlarming || outcome.kind === "escalate") return outcome;
  const { verdict } = outcome;
  return { kind: "escalate", ...(verdict && { verdict }) };
}

/** The same departure from the plan, whatever was to be written instead. */
export function isAmong(
  { scene_ref, plan_says }: ResearchBriefDeviation,
  deviations: readonly ResearchBriefDeviation[],
): boolean {
  return deviations.some((other) => other.scene_ref === scene_ref && other.plan_says === plan_says);
}
