/*
 * Draws the entries of the output log from the app store, in the order in which the store holds
 * them; nothing is sorted here. While there are none, a single line made on the spot takes their
 * place, so the log is not blank, also after clearing.
 */
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import type { OutputEntry } from "../../store/output/output-slice";
import { useAppStore } from "../../store/use-app-store";
import { formatTime } from "./format-time";
import styles from "./output-panel.module.css";

/** What the window's own operations have reported, newest first. */
export function OutputPanel() {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  const entries = useAppStore((state) => state.outputEntries);
  const clearOutputEntries = useAppStore((state) => state.clearOutputEntries);
  const lines = entries.length > 0 ? entries : [readyLine()];
  return (
    <div className={styles.console}>
      <div className={styles.head}>
        <h3>Console</h3>
        <IconButton icon="backspace" label={t("tasks.clearFinished")} placement="left" onClick={clearOutputEntries} />
      </div>
      <div role="log" aria-live="polite">
        {lines.map(({ id, timestamp, scope, level, message, detail }) => (
          <div key={id} className={styles.line} data-level={level}>
            <time>{formatTime(timestamp, locale)}</time>
            <span className={styles.scope}>{scope}</span>
            <span>
              {message}
              {detail && <small>{detail}</small>}
            </span>
          </div>
        ))}
      </div>
    </div>
  );
}

/**
 * Made anew at each drawing of an empty log, so its time is that of the drawing. The fixed id
 * serves as the React key and cannot clash with a real entry, since the two are not shown
 * together.
 */
const readyLine = (): OutputEntry => ({
  id: "ready",
  timestamp: new Date().toISOString(),
  scope: "system",
  level: "info",
  message: "Ready",
});
