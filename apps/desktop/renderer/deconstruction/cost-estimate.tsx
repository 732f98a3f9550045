/*
 * Lists the expected tokens of each pass of a job, marks inherited passes, and explains
 * neighbouring passes that share a note just once. It keeps no state and draws the rows in the
 * order given, on which the grouping of notes depends.
 */
import { useEffect, useRef } from "react";
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import { formatCount } from "../shell/format-count";
import styles from "./cost-estimate.module.css";
import { type DeconEstimateRow, deconEstimateNoteKey } from "./estimate-rows";
import { deconPassText } from "./pass-labels";

/** What a job will cost. It takes the place of a form, and so the focus. */
export function CostEstimate({ rows, t }: { rows: readonly DeconEstimateRow[]; t: Lookup }) {
  const heading = useRef<HTMLHeadingElement>(null);
  // Runs once, after the first drawing. The heading can take the focus because of its tabIndex of
  // -1, which leaves it out of the tab order.
  useEffect(() => heading.current?.focus(), []);
  // The note of a row, or undefined outside the list. A note is drawn where it differs from that
  // of the row before: notes A, A, B appear at the first and third rows. The first row compares
  // with index -1 and so shows its note.
  const noteAt = (at: number) => rows[at] && deconEstimateNoteKey(rows[at].pass);
  return (
    <section className={styles.estimate}>
      <h3 ref={heading} tabIndex={-1}>
        {t("decon.wizard.estimateTitle")}
      </h3>
      <ul>
        {rows.map(({ pass, tokens, inherited }, at) => (
          <li key={pass}>
            <span>{deconPassText(pass, t)}</span>
            <span>{formatCount(tokens)}</span>
            {inherited && (
              <Badge tone="settled" className={styles.inherited}>
                {t("decon.wizard.estimateInherited")}
              </Badge>
            )}
            {deconEstimateNoteKey(pass) !== noteAt(at - 1) && <small>{t(deconEstimateNoteKey(pass))}</small>}
          </li>
        ))}
      </ul>
    </section>
  );
}
