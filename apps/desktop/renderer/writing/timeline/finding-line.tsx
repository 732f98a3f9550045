import { findingKind } from "../../agent-panel/cards/insight-labels";
import { Badge } from "../../kit/badge";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import styles from "./finding-line.module.css";
import { badgeToneOfFinding, findingToneOf, severityLabel } from "./finding-tones";

interface FindingLineProps {
  severity: string;
  /** What kind of finding it is. */
  label?: string;
  note: string;
  /** The passage that it is about. */
  quote?: string;
  location?: string;
  t: Lookup;
}

/** What a review found, in a line: how grave, what, and at which passage. Empty parts are left out. */
export function FindingLine({ severity, label, note, quote, location, t }: FindingLineProps) {
  const kind = findingKind(label, t);
  return (
    <div className={styles.finding}>
      <Badge tone={badgeToneOfFinding[findingToneOf(severity)]}>{severityLabel(severity, t)}</Badge>
      <p>
        {kind && <b>{kind}</b>}
        {kind && note && " —— "}
        {note}
        {quote && <q className={styles.quote}>{`「${quote}」`}</q>}
        {location && <span className={styles.location}>{nameOf(location, t)}</span>}
      </p>
    </div>
  );
}
