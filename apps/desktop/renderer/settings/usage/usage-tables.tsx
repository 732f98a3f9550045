import type { RecentCall, UsageModelRow, UsageOverview, UsageTaskRow, UsageTokens } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge";
import { Icon } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip } from "../controls/state-chip";
import { formatTokenCount } from "./format-token-count";
import { TokenCount } from "./token-count";
import {
  errorKindLabel,
  formatCallTime,
  formatCost,
  formatLatency,
  protocolLabel,
  taskTypeLabel,
} from "./usage-formats";
import styles from "./usage-page.module.css";

/** Where the tokens went: by model, by stage of the work, and call by call. */
export function UsageTables({ overview, t }: { overview: UsageOverview; t: Lookup }) {
  if (overview.total.calls === 0) {
    return (
      <p className={styles.empty}>
        <Icon name="monitoring" />
        {t("usagePanel.empty")}
      </p>
    );
  }
  const tokenHeadings = ["input", "output", "thinking", "cacheRead", "tokens"].map((key) => t(`usagePanel.${key}`));
  return (
    <>
      <UsageTable
        title={t("usagePanel.byModel")}
        headings={[
          t("settings.modelName"),
          t("usagePanel.callsColumn"),
          ...tokenHeadings,
          <>
            {t("usagePanel.costEstimateHeader")} <Badge>{t("usagePanel.costNoteShort")}</Badge>
          </>,
        ]}
        rows={overview.byModel.map((row) => <ModelRow key={`${row.protocol} ${row.modelId}`} row={row} t={t} />)}
        hint={t("usagePanel.costNote")}
        t={t}
      />
      <UsageTable
        title={t("usagePanel.byTask")}
        headings={[t("usagePanel.taskColumn"), t("usagePanel.callsColumn"), t("usagePanel.tokens")]}
        rows={overview.byTask.map((row) => <TaskRow key={row.taskType} row={row} t={t} />)}
        t={t}
      />
      <UsageTable
        title={t("usagePanel.recent")}
        headings={[
          t("usagePanel.timeColumn"),
          t("usagePanel.protocolColumn"),
          t("settings.modelName"),
          t("usagePanel.taskColumn"),
          ...tokenHeadings,
          t("usagePanel.latency"),
          t("usagePanel.statusColumn"),
        ]}
        rows={overview.recent.map((call) => <CallRow key={call.id} call={call} t={t} />)}
        t={t}
      />
    </>
  );
}

interface UsageTableProps {
  title: string;
  headings: readonly ReactNode[];
  rows: readonly ReactNode[];
  hint?: string;
  t: Lookup;
}

function UsageTable({ title, headings, rows, hint, t }: UsageTableProps) {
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
                  {headings.map((heading, at) => (
                    // biome-ignore lint/suspicious/noArrayIndexKey: columns never move
                    <th key={at} scope="col">
                      {heading}
                    </th>
                  ))}
                </tr>
              </thead>
              <tbody>{rows}</tbody>
            </table>
          </div>
          {hint && <p className={styles.hint}>{hint}</p>}
        </>
      )}
    </section>
  );
}

function ModelRow({ row, t }: { row: UsageModelRow; t: Lookup }) {
  const { modelId, failedCalls } = row;
  const providers = useProviderNames(row.keyIds);
  const protocol = protocolLabel(row.protocol, t);
  const notes = [
    providers.length > 1 ? t("usagePanel.modelMultiKeys", { n: providers.length }) : providers[0],
    protocol,
    failedCalls > 0 && t("usagePanel.failedCalls", { n: failedCalls }),
  ];
  return (
    <tr>
      <td>
        <Tooltip label={[...providers, modelId].join(" · ")} placement="top">
          <span>{modelId}</span>
        </Tooltip>
        <Tooltip label={[...providers, protocol].join(" · ")} placement="top">
          <small>{notes.filter(Boolean).join(" · ")}</small>
        </Tooltip>
      </td>
      <td data-figure>{formatTokenCount(row.calls)}</td>
      <TokenCells tokens={row} t={t} />
      <td data-figure>{row.estimatedCost !== undefined && formatCost(row.estimatedCost)}</td>
    </tr>
  );
}

const TaskRow = ({ row, t }: { row: UsageTaskRow; t: Lookup }) => (
  <tr>
    <td>
      <TaskName taskType={row.taskType} t={t} />
    </td>
    <td data-figure>{formatTokenCount(row.calls)}</td>
    <td data-figure>
      <TokenCount count={row.totalTokens} t={t} />
    </td>
  </tr>
);

function CallRow({ call, t }: { call: RecentCall; t: Lookup }) {
  const { firstDeltaMs, imageCount } = call;
  const [provider] = useProviderNames([call.keyId]);
  return (
    <tr>
      <td>
        <Tooltip label={new Date(call.ts).toISOString()} placement="top">
          <time>{formatCallTime(call.ts)}</time>
        </Tooltip>
      </td>
      <td>{protocolLabel(call.protocol, t)}</td>
      <td>
        <Tooltip label={provider} placement="top">
          <span>{call.modelId}</span>
        </Tooltip>
        {imageCount !== null && <small>{t("usagePanel.imageCount", { n: imageCount })}</small>}
      </td>
      <td>
        <TaskName taskType={call.taskType} t={t} />
      </td>
      <TokenCells tokens={call} t={t} />
      <td data-figure>
        {formatLatency(call.latencyMs)}
        {call.stream && firstDeltaMs !== null && (
          <> · {t("usagePanel.firstDelta", { ms: formatLatency(firstDeltaMs) })}</>
        )}
      </td>
      <td>
        {call.success ? (
          <StateChip tone="positive">{t("usagePanel.statusOk")}</StateChip>
        ) : (
          <Tooltip label={call.errorMessage && errorText(call.errorMessage, t)} placement="top" multiline>
            <span>
              <StateChip tone="error">
                {call.errorKind ? errorKindLabel(call.errorKind, t) : t("usagePanel.statusFailed")}
              </StateChip>
            </span>
          </Tooltip>
        )}
      </td>
    </tr>
  );
}

/** A provider that was deleted is known by its id alone. */
function useProviderNames(keyIds: readonly string[]): string[] {
  const providers = useAppStore((state) => state.modelConfig.keys);
  return keyIds.map((keyId) => providers.find(({ id }) => id === keyId)?.name || keyId);
}

const TaskName = ({ taskType, t }: { taskType: string | null; t: Lookup }) =>
  taskType ? taskTypeLabel(taskType, t) : <span className={styles.unreported}>{t("usagePanel.taskUnlabeled")}</span>;

const TOKEN_COLUMNS = ["inputTokens", "outputTokens", "thinkingTokens", "cacheReadTokens", "totalTokens"] as const;

const TokenCells = ({ tokens, t }: { tokens: UsageTokens; t: Lookup }) =>
  TOKEN_COLUMNS.map((column) => (
    <td key={column} data-figure>
      <TokenCount count={tokens[column]} t={t} />
    </td>
  ));
