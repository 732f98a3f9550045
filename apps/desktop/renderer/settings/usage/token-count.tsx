/*
 * Prints a reported count with its digits grouped and a dash with a tooltip for null, so that a
 * reported 0 still shows as "0".
 */
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { formatTokenCount } from "./format-token-count";
import styles from "./usage-page.module.css";

interface TokenCountProps {
  /** Null: no provider reported it. */
  count: number | null;
  t: Lookup;
}

export function TokenCount({ count, t }: TokenCountProps) {
  if (count !== null) return formatTokenCount(count);
  return (
    <Tooltip label={t("usagePanel.tokensUnreported")} placement="top">
      <span className={styles.unreported}>—</span>
    </Tooltip>
  );
}
