import { recordOf } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import type { ProposalStatus } from "../../store/proposals/proposal-status";
import { hasFailed } from "../labels/tool-label";
import type { ToolResultView } from "../labels/tool-summary";
import styles from "./card.module.css";

/** "unknown": a proposal that an earlier version did not keep. */
export type CardOutcome = ProposalStatus | "failed" | "unknown" | "done";

const PROPOSAL_TYPES: readonly unknown[] = ["field_patch", "passage", "setting_md_patch", "author_profile_patch"];

/** What became of a call: of what it proposed, and without a proposal what the tool answered. */
export function outcomeOf(result: ToolResultView, status: ProposalStatus | undefined): CardOutcome {
  if (status) return status;
  if (hasFailed(result)) return "failed";
  return PROPOSAL_TYPES.includes(recordOf(result.metadata)?.type) ? "unknown" : "done";
}

const MARKS: Record<CardOutcome, (t: Lookup) => string> = {
  waiting: (t) => t("agent.badgeAwaitingReview"),
  applied: (t) => `✓ ${t("agent.applied")}`,
  rejected: (t) => `✕ ${t("agent.discarded")}`,
  failed: () => "⚠",
  unknown: () => "—",
  done: (t) => `✓ ${t("agent.resolved")}`,
};

export const OutcomeMark = ({ outcome, t }: { outcome: CardOutcome; t: Lookup }) => (
  <span className={styles.status} data-outcome={outcome}>
    {MARKS[outcome](t)}
  </span>
);
