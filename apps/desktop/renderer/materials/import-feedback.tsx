/*
 * Shows what the store knows of imports: the progress of a running one and the result of the last.
 * The two are independent, so both can be in sight at once, and with neither nothing is rendered.
 * A result is summed up in counts, followed by a line for each file that was not taken, and then
 * by the picker that asks where the imported files come from.
 */
import type { MaterialImportResult } from "@tessary/shared-contracts";
import { Progress } from "../kit/progress";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import styles from "./import-feedback.module.css";
import { ImportSourcePicker } from "./import-source-picker";

/** How far an import is, and what became of the last one. */
export function ImportFeedback({ t }: { t: Lookup }) {
  const progress = useAppStore((state) => state.materialsImportProgress);
  const feedback = useAppStore((state) => state.materialsImportFeedback);
  if (!progress && !feedback) return null;
  return (
    <section className={styles.feedback}>
      {progress && <ImportProgress {...progress} t={t} />}
      {feedback && (
        <>
          <Outcome feedback={feedback} t={t} />
          <ImportSourcePicker items={feedback.imported} />
        </>
      )}
    </section>
  );
}

function ImportProgress({ done, total, t }: { done: number; total: number; t: Lookup }) {
  // Also names the bar for screen readers. The bar takes a fraction, so 3 of 12 gives 0.25; a
  // total of 0 is shown as 0, since 0 / 0 would be NaN.
  const text = t("materials.import.progress", { done, total });
  return (
    <div className={styles.progress}>
      <Progress value={total === 0 ? 0 : done / total} aria-label={text} />
      <span>{text}</span>
    </div>
  );
}

function Outcome({ feedback: { imported, rejected, failed }, t }: { feedback: MaterialImportResult; t: Lookup }) {
  // Rejected files are explained by their kind, failed ones by their error, or by the plain reason
  // when there is no error. Rejected files come first.
  const lines = [
    ...rejected.map(({ name, kind }) => `${name} — ${t(`materials.import.rejectedKind.${kind}`)}`),
    ...failed.map(({ name, reason, error }) => `${name} — ${errorText(error ?? reason, t)}`),
  ];
  // The failed files are split into two counts that never overlap: of 5 failures with 2 marked
  // `isTriedAgain`, 3 are reported as unread. The list of lines still names all 5.
  const triedAgain = failed.filter(({ isTriedAgain }) => isTriedAgain).length;
  const unread = failed.length - triedAgain;
  return (
    <>
      <p className={styles.summary} role="status">
        <span>{t("materials.import.summary", { count: imported.length })}</span>
        {rejected.length > 0 && <span>{t("materials.import.rejectedSummary", { count: rejected.length })}</span>}
        {unread > 0 && <span>{t("materials.import.unreadSummary", { count: unread })}</span>}
        {triedAgain > 0 && <span>{t("materials.import.failedSummary", { count: triedAgain })}</span>}
      </p>
      {lines.length > 0 && (
        <ul className={styles.problems}>
          {lines.map((line, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two files can have the same name and fate
            <li key={place}>{line}</li>
          ))}
        </ul>
      )}
    </>
  );
}
