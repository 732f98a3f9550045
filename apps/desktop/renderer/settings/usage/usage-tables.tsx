/*
 * Draws three tables from one overview: by model, by stage of the work, and the recent calls. Each
 * table is a list of columns, and a column is a heading with a function that makes a cell from a
 * row, so UsageTable knows nothing of what it shows. Columns that several tables need come from
 * shared builders such as taskName and tokenColumns. The stage rows are merged and sorted by
 * rowsByStage first; the other two tables keep the order in which the overview lists them.
 */
import type { RecentCall, UsageModelRow, UsageOverview, UsageTokens } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge";
import { Icon } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip } from "../controls/state-chip";
import { protocolLabel } from "../protocol-label";
import { formatTokenCount } from "./format-token-count";
import { TokenCount } from "./token-count";
import {
  errorKindLabel,
  formatCallTime,
  formatCost,
  formatLatency,
  rowsByStage,
  type StageRow,
  taskTypeLabel,
} from "./usage-formats";
import styles from "./usage-page.module.css";

/** Where the tokens went: by model, by stage of the work, and call by call. */
export function UsageTables({ overview, t }: { overview: UsageOverview; t: Lookup }) {
  // With no calls at all, one message replaces all three tables. A single empty list is handled
  // inside UsageTable.
  if (overview.total.calls === 0) {
    return (
      <p className={styles.empty}>
        <Icon name="monitoring" />
        {t("usagePanel.empty")}
      </p>
    );
  }
  return (
    <>
      <UsageTable
        title={t("usagePanel.byModel")}
        columns={modelColumns(t)}
        rows={overview.byModel}
        keyOf={({ protocol, modelId }) => `${protocol} ${modelId}`}
        hint={t("usagePanel.costNote")}
        t={t}
      />
      <UsageTable
        title={t("usagePanel.byTask")}
        columns={taskColumns(t)}
        rows={rowsByStage(overview.byTask, t)}
        keyOf={({ taskType }) => String(taskType)}
        t={t}
      />
      <UsageTable
        title={t("usagePanel.recent")}
        columns={callColumns(t)}
        rows={overview.recent}
        keyOf={({ id }) => id}
        t={t}
      />
    </>
  );
}

/**
 * A cell may return false or undefined, which React draws as nothing. isFigure ends up as the
 * data-figure attribute, which is left out when it is undefined.
 */
interface Column<Row> {
  heading: ReactNode;
  cell: (row: Row) => ReactNode;
  isFigure?: boolean;
}

interface UsageTableProps<Row> {
  title: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  /**
   * Must be unique within the table, as it is the React key. The model table joins protocol and
   * model, since one model can be used over two protocols.
   */
  keyOf: (row: Row) => string | number;
  hint?: string;
  t: Lookup;
}

/**
 * The hint goes with the rows: an empty table shows the general message and leaves the hint out.
 */
function UsageTable<Row>({ title, columns, rows, keyOf, hint, t }: UsageTableProps<Row>) {
  return (
    <section>
      <SettingsHeader title={title} />
      {rows.length === 0 ? (
        <p className={styles.hint}>{t("usagePanel.recentEmpty")}</p>
      ) : (
        <>
          <div className={styles.scroll}>
            <table aria-label={title}>
              <thead>
                <tr>
                  {columns.map(({ heading }, at) => (
                    // biome-ignore lint/suspicious/noArrayIndexKey: columns never move
                    <th key={at} scope="col">
                      {heading}
                    </th>
                  ))}
                </tr>
              </thead>
              <tbody>
                {rows.map((row) => (
                  <tr key={keyOf(row)}>
                    {columns.map(({ cell, isFigure }, at) => (
                      // biome-ignore lint/suspicious/noArrayIndexKey: columns never move
                      <td key={at} data-figure={isFigure}>
                        {cell(row)}
                      </td>
                    ))}
                  </tr>
                ))}
              </tbody>
            </table>
          </div>
          {hint && <p className={styles.hint}>{hint}</p>}
        </>
      )}
    </section>
  );
}

/**
 * ModelName is rendered as a component and not called as a function, because it uses a hook: each
 * row then has its own, and the number of rows may change between renders.
 */
const modelColumns = (t: Lookup): Column<UsageModelRow>[] => [
  { heading: t("settings.modelName"), cell: (row) => <ModelName row={row} t={t} /> },
  callCount(t),
  ...tokenColumns(t),
  {
    heading: (
      <>
        {t("usagePanel.costEstimateHeader")} <Badge>{t("usagePanel.costNoteShort")}</Badge>
      </>
    ),
    // Compares with undefined, so an estimate of 0 is shown as "0" and only a missing one leaves
    // the cell empty.
    cell: ({ estimatedCost }) => estimatedCost !== undefined && formatCost(estimatedCost),
    isFigure: true,
  },
];

/**
 * A merged row keeps the taskType of its first member. Since all members share one label, taskName
 * still gives the right name.
 */
const taskColumns = (t: Lookup): Column<StageRow>[] => [
  taskName(t),
  callCount(t),
  tokens("usagePanel.tokens", "totalTokens", t),
];

const callColumns = (t: Lookup): Column<RecentCall>[] => [
  {
    heading: t("usagePanel.timeColumn"),
    // The cell shows local time to the minute; the tooltip gives the same moment in UTC, down to
    // the millisecond.
    cell: ({ ts }) => (
      <Tooltip label={new Date(ts).toISOString()} placement="top">
        <time>{formatCallTime(ts)}</time>
      </Tooltip>
    ),
  },
  { heading: t("usagePanel.protocolColumn"), cell: ({ protocol }) => protocolLabel(protocol, t) },
  { heading: t("settings.modelName"), cell: (call) => <ModelOfCall call={call} t={t} /> },
  taskName(t),
  ...tokenColumns(t),
  {
    heading: t("usagePanel.latency"),
    // The time to the first piece is added only for streamed calls that recorded one. 1500 ms with
    // a first piece after 850 ms gives "1.5s" and then the text with "850ms".
    cell: ({ latencyMs, stream, firstDeltaMs }) => (
      <>
        {formatLatency(latencyMs)}
        {stream && firstDeltaMs !== null && <> · {t("usagePanel.firstDelta", { ms: formatLatency(firstDeltaMs) })}</>}
      </>
    ),
    isFigure: true,
  },
  { heading: t("usagePanel.statusColumn"), cell: (call) => <Outcome call={call} t={t} /> },
];

/**
 * Asks only for the field it reads, so the same column fits stage rows and single calls. A call
 * without a taskType gets a placeholder text.
 */
const taskName = (t: Lookup): Column<{ taskType: string | null }> => ({
  heading: t("usagePanel.taskColumn"),
  cell: ({ taskType }) =>
    taskType ? taskTypeLabel(taskType, t) : <span className={styles.unreported}>{t("usagePanel.taskUnlabeled")}</span>,
});

const callCount = (t: Lookup): Column<{ calls: number }> => ({
  heading: t("usagePanel.callsColumn"),
  cell: ({ calls }) => formatTokenCount(calls),
  isFigure: true,
});

const tokenColumns = (t: Lookup): Column<UsageTokens>[] => [
  tokens("usagePanel.input", "inputTokens", t),
  tokens("usagePanel.output", "outputTokens", t),
  tokens("usagePanel.thinking", "thinkingTokens", t),
  tokens("usagePanel.cacheRead", "cacheReadTokens", t),
  tokens("usagePanel.tokens", "totalTokens", t),
];

/**
 * Kind ties the column to one count: a row needs just that field. This is why "totalTokens" works
 * for stage rows, which lack the other counts.
 */
function tokens<Kind extends keyof UsageTokens>(
  heading: string,
  kind: Kind,
  t: Lookup,
): Column<Pick<UsageTokens, Kind>> {
  return { heading: t(heading), cell: (row) => <TokenCount count={row[kind]} t={t} />, isFigure: true };
}

function ModelName({ row, t }: { row: UsageModelRow; t: Lookup }) {
  const { modelId, failedCalls } = row;
  const providers = useProviderNames(row.keyIds);
  const protocol = protocolLabel(row.protocol, t);
  // One provider is named, several are only counted, and the tooltips list them all. Without
  // failed calls the last entry is false and the filter drops it.
  const notes = [
    providers.length > 1 ? t("usagePanel.modelMultiKeys", { n: providers.length }) : providers[0],
    protocol,
    failedCalls > 0 && t("usagePanel.failedCalls", { n: failedCalls }),
  ];
  return (
    <>
      <Tooltip label={[...providers, modelId].join(" · ")} placement="top">
        <span>{modelId}</span>
      </Tooltip>
      <Tooltip label={[...providers, protocol].join(" · ")} placement="top">
        <small>{notes.filter(Boolean).join(" · ")}</small>
      </Tooltip>
    </>
  );
}

function ModelOfCall({ call: { keyId, modelId, imageCount }, t }: { call: RecentCall; t: Lookup }) {
  // The lookup returns one name for each id, so a single id in gives exactly one name out.
  const [provider] = useProviderNames([keyId]);
  return (
    <>
      <Tooltip label={provider} placement="top">
        <span>{modelId}</span>
      </Tooltip>
      {imageCount !== null && <small>{t("usagePanel.imageCount", { n: imageCount })}</small>}
    </>
  );
}

/**
 * A failed call shows its kind of error, or a general text if none was recorded; the message
 * itself is left to the tooltip.
 */
function Outcome({ call: { success, errorKind, errorMessage }, t }: { call: RecentCall; t: Lookup }) {
  if (success) return <StateChip tone="positive">{t("usagePanel.statusOk")}</StateChip>;
  return (
    <Tooltip label={errorMessage && errorText(errorMessage, t)} placement="top" multiline>
      <span>
        <StateChip tone="error">{errorKind ? errorKindLabel(errorKind, t) : t("usagePanel.statusFailed")}</StateChip>
      </span>
    </Tooltip>
  );
}

/** A provider that was deleted is known by its id alone. */
function useProviderNames(keyIds: readonly string[]): string[] {
  // Selects the stored list as it is and looks the names up outside. A selector that mapped would
  // return a new array at every run and so look changed each time.
  const providers = useAppStore((state) => state.modelConfig.keys);
  // Uses || and not ??, so a provider whose name is empty is also shown by its id. Order and
  // length follow keyIds.
  return keyIds.map((keyId) => providers.find(({ id }) => id === keyId)?.name || keyId);
}
