/*
 * Lists the tool calls of one batch, each as a row that unfolds to its output. The rows are
 * derived from the conversation's messages, while the card itself holds which row is open and
 * which is shown in full. Both are stored as row keys, so at most one row is open at a time, and
 * the rows keep no state of their own.
 */
import { useMemo, useState } from "react";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { toolIcon, toolLabel } from "../labels/tool-label";
import type { AgentMessage } from "../records";
import styles from "./batch-report.module.css";
import { type BatchToolRow, collectBatchToolRows, truncateByCodePoints } from "./batch-report-rows";

/**
 * Counted in whole characters, not code units, as truncateByCodePoints does.
 */
const ROW_OUTPUT_PREVIEW = 600;

interface BatchReportCardProps {
  batchId: string;
  /** Of the whole conversation. */
  messages: readonly AgentMessage[];
}

/** What each tool call of a finished batch came to. */
export function BatchReportCard({ batchId, messages }: BatchReportCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const rows = useMemo(() => collectBatchToolRows(messages, batchId, t), [messages, batchId, t]);
  const [openRow, setOpenRow] = useState<string>();
  const [fullRow, setFullRow] = useState<string>();
  return (
    <section className={styles.report}>
      <h3>{t("agent.batchReportTitle")}</h3>
      {rows.length === 0 && <p>{t("agent.batchReportNoRows")}</p>}
      {rows.map((row) => (
        <ReportRow
          key={row.key}
          row={row}
          t={t}
          isOpen={row.key === openRow}
          isFull={row.key === fullRow}
          onToggle={() => {
            // Folding the open row also drops its full view, so that it starts with the preview
            // when it is opened next.
            if (row.key === openRow) setFullRow(undefined);
            setOpenRow(row.key === openRow ? undefined : row.key);
          }}
          onToggleFull={() => setFullRow(row.key === fullRow ? undefined : row.key)}
        />
      ))}
    </section>
  );
}

interface ReportRowProps {
  row: BatchToolRow;
  t: Lookup;
  isOpen: boolean;
  isFull: boolean;
  onToggle: () => void;
  onToggleFull: () => void;
}

function ReportRow({ row, t, isOpen, isFull, onToggle, onToggleFull }: ReportRowProps) {
  const { toolId, summary, output, isError } = row;
  // The very same text as output when nothing had to be cut, and the button below relies on that:
  // an output of 600 characters gets none, one of 601 does. A call without output has no preview
  // either and unfolds to nothing.
  const preview = output && truncateByCodePoints(output, ROW_OUTPUT_PREVIEW);
  return (
    <div className={styles.row} data-failed={isError || undefined}>
      <button type="button" aria-expanded={isOpen} onClick={onToggle}>
        <Icon name={toolIcon(toolId)} small />
        <span>{toolLabel(toolId, t)}</span>
        <span className={styles.summary} title={summary}>
          {summary}
        </span>
        <span className={styles.mark}>{isError ? "⚠" : "✓"}</span>
        <Icon name={isOpen ? "expand_less" : "expand_more"} small />
      </button>
      {isOpen && output && (
        <div className={styles.output}>
          <pre>{isFull ? output : preview}</pre>
          {preview !== output && (
            <Button small quiet onClick={onToggleFull}>
              {t(isFull ? "agent.batchReportCollapse" : "agent.batchReportExpandFull")}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
