/*
 * Draws usage figures as three tiles of the same build. UsageTiles picks a window of the overview
 * and its caption; UsageTile does the layout. Nothing is stored or fetched here, so the tiles
 * change only when the parent passes another overview.
 */
import type { UsageOverview, UsageWindowTotals } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";
import { TokenCount } from "./token-count";
import { formatCost } from "./usage-formats";
import styles from "./usage-page.module.css";

export function UsageTiles({ overview, t }: { overview: UsageOverview; t: Lookup }) {
  return (
    <section className={styles.tiles} aria-label={t("usagePanel.tilesSection")}>
      <UsageTile label={t("usagePanel.today")} totals={overview.today} t={t} />
      <UsageTile label={t("usagePanel.last7d")} totals={overview.last7d} t={t} />
      <UsageTile
        label={t("usagePanel.total")}
        note={t("usagePanel.totalRetentionNote")}
        totals={overview.total}
        t={t}
      />
    </section>
  );
}

interface UsageTileProps {
  label: string;
  /**
   * Given for the total alone; without it the heading is just the label.
   */
  note?: string;
  totals: UsageWindowTotals;
  t: Lookup;
}

function UsageTile({ label, note, totals, t }: UsageTileProps) {
  // "as const" keeps the names as literals, since each becomes the end of a text key ("cacheRead"
  // gives "usagePanel.cacheRead") and also the list key, so they must stay unique.
  const parts = [
    ["input", totals.inputTokens],
    ["output", totals.outputTokens],
    ["thinking", totals.thinkingTokens],
    ["cacheRead", totals.cacheReadTokens],
  ] as const;
  // The cost is compared with undefined, so a cost of 0 is still shown, while a missing one drops
  // the line and its badge.
  return (
    <article>
      <h3>
        {label} {note && <small>{note}</small>}
      </h3>
      <p className={styles.figure}>
        <b>
          <TokenCount count={totals.totalTokens} t={t} />
        </b>{" "}
        {t("usagePanel.tokens")}
      </p>
      <p>
        {t("usagePanel.calls", { n: totals.calls })} · {t("usagePanel.failedCalls", { n: totals.failedCalls })}
      </p>
      <ul>
        {parts.map(([part, count]) => (
          <li key={part}>
            {t(`usagePanel.${part}`)} <TokenCount count={count} t={t} />
          </li>
        ))}
      </ul>
      {totals.estimatedCost !== undefined && (
        <p>
          {t("usagePanel.costEstimate", { amount: formatCost(totals.estimatedCost) })}{" "}
          <Badge>{t("usagePanel.costNoteShort")}</Badge>
        </p>
      )}
    </article>
  );
}
