/*
 * Puts the run's judgement of its draft into one foldable line, with the details beneath it when
 * opened. The summary and the lint report may be missing independently: without a summary the line
 * says so, yet a lint report still shows in the body. Each report line is first offered to the
 * told-text lookup, and only if that yields nothing is its first bracketed code replaced by a
 * name.
 */
import type { PausedReview } from "../../agent-panel/records";
import { Fold, useFold } from "../../kit/fold";
import { nameOf } from "../../locales/name-of";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import styles from "./final-review.module.css";
import { lapsText } from "./laps-text";

/** What the run thought of its own draft. */
export function SelfReviewSummary({ review, t }: { review: PausedReview; t: Lookup }) {
  // Starts closed, and the body is not rendered until the author opens it.
  const fold = useFold(false);
  const { reviewSummary: summary, lintReport } = review;
  // Used twice, as the only figure in the folded line and as the body's text when there is no
  // summary.
  const missing = t("writing.review.final.summaryMissing");
  // The lint entry is false when there is no report. The filter before the join drops it, so a
  // summary with 2 reasons and no report shows verdict, reason count and laps without a stray " ·
  // " between them.
  const figures = summary
    ? [
        nameOf(summary.verdict, t),
        t("writing.review.final.summaryReasons", { n: summary.reasons.length }),
        lintReport !== undefined && t("writing.review.final.summaryLint"),
        lapsText(summary, t),
      ]
    : [missing];
  return (
    <div className={styles.summary}>
      <Fold {...fold}>
        <b>{t("writing.review.final.summaryTitle")}</b>
        <span className={styles.figures}>{figures.filter(Boolean).join(" · ")}</span>
      </Fold>
      {fold.open && (
        <div>
          {summary ? (
            <dl>
              <dt>{t("writing.review.final.summaryVerdictLabel")}</dt>
              <dd>{nameOf(summary.verdict, t)}</dd>
              {summary.reasons.length > 0 && (
                <>
                  <dt>{t("writing.review.final.summaryReasonsLabel")}</dt>
                  <dd>
                    <ul>
                      {summary.reasons.map((reason, at) => (
                        // biome-ignore lint/suspicious/noArrayIndexKey: two reasons may read the same
                        <li key={at}>{reason}</li>
                      ))}
                    </ul>
                  </dd>
                </>
              )}
            </dl>
          ) : (
            <p>{missing}</p>
          )}
          {summary && <p>{lapsText(summary, t)}</p>}
          {lintReport !== undefined && <pre>{lintText(lintReport, t)}</pre>}
        </div>
      )}
    </div>
  );
}

/** The report as it was written names the levels of its hits by their codes: "  · [high] …". */
const lintText = (report: string, t: Lookup): string =>
  report
    .split("\n")
    .map(
      (line) => toldText(line, t, "lint.") ?? line.replace(/\[(\w+)\]/, (_, level: string) => `[${nameOf(level, t)}]`),
    )
    .join("\n");
