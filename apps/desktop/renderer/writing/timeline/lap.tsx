/*
 * Renders one lap of the timeline, around rows that the caller has already built. An open lap
 * shows them under a heading marked as the current step. A closed one shrinks to a line with entry
 * count, decision and reason, and unfolds on demand.
 */
import type { ReactNode } from "react";
import { Fold, useFold } from "../../kit/fold";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import styles from "./node-row.module.css";
import type { TimelineLap } from "./project-feed";

interface LapBlockProps {
  lap: TimelineLap;
  /** The rows of its entries. */
  rows: ReactNode;
  t: Lookup;
}

/** Once through the loop. The lap that is under way lies open, the others in a line. */
export function LapBlock({ lap, rows, t }: LapBlockProps) {
  const label = t("chain.lap.label", { n: lap.index });
  // The fold's hook lives in the other component, so this early return does not change the order
  // of hooks. A lap that closes mounts it anew and therefore starts folded.
  if (lap.closed) return <PastLap lap={lap} label={label} rows={rows} t={t} />;
  return (
    <li className={styles.lap} data-lap={lap.index} data-state="active">
      <h3 aria-current="step">{label}</h3>
      <ol>{rows}</ol>
    </li>
  );
}

function PastLap({ lap, label, rows, t }: LapBlockProps & { label: string }) {
  const fold = useFold(false);
  return (
    <li className={styles.node} data-tone="done" data-lap={lap.index} data-state="historical">
      <Fold {...fold} className={styles.pastLap} data-open={fold.open}>
        <b>{label}</b>
        <span className={styles.line}>{lapSummary(lap, t)}</span>
      </Fold>
      {fold.open && <ol>{rows}</ol>}
    </li>
  );
}

function lapSummary({ entries, routeDecision }: TimelineLap, t: Lookup): string {
  // A lap can close without a decision, and the dash then fills its place in the sentence.
  const decision = routeDecision ? nameOf(routeDecision.decision, t) : "—";
  const reason = routeDecision?.reason;
  const count = entries.length;
  // A missing or empty reason picks the shorter sentence, so no gap is left where it would stand.
  return reason
    ? t("chain.lap.summaryWithReason", { count, decision, reason })
    : t("chain.lap.summary", { count, decision });
}
