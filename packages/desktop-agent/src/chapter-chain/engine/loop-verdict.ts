import { isFilledText, recordOf } from "@tessary/shared-contracts";

export type LoopVerdictKind = "loop" | "escalate" | "accept" | "pass";

/** What the last node of a loop says of the lap. */
export interface LoopVerdict {
  /** Empty when the node gave none. */
  value: string;
  /** Absent for a value that means nothing here. */
  kind?: LoopVerdictKind;
  /** The route judge's words; the plan's reviewer has others. */
  isRoute: boolean;
}

const ROUTE_VERDICTS: ReadonlyMap<string, LoopVerdictKind> = new Map([
  ["auto_revise", "loop"],
  ["escalate_user", "escalate"],
  ["accept_as_truth", "accept"],
]);
const PLAN_VERDICTS: ReadonlyMap<string, LoopVerdictKind> = new Map([
  ["revise", "loop"],
  ["escalate", "escalate"],
  ["pass", "pass"],
]);

export function readLoopVerdict(artifact: unknown): LoopVerdict {
  const { decision, verdict } = recordOf(artifact) ?? {};
  const value = [decision, verdict].find(isFilledText) ?? "";
  return { value, kind: ROUTE_VERDICTS.get(value) ?? PLAN_VERDICTS.get(value), isRoute: ROUTE_VERDICTS.has(value) };
}

/** Also true of a decision that is none of the known ones. */
export function speaksRouteVocab(artifact: unknown): boolean {
  return isFilledText(recordOf(artifact)?.decision);
}

export function isOptimizerFailedSignal(artifact: unknown): boolean {
  return recordOf(artifact)?.optimizer_failed === true;
}
