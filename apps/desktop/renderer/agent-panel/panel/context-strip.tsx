/*
 * Draws a bar with the share of the context window that the session in view has used, and the
 * token counts in its tooltip. The store holds the usage for each session, and contextUsageView
 * turns it into what shows.
 */
import { Progress } from "../../kit/progress";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./context-strip.module.css";
import { contextUsageView } from "./context-usage-view";

/** How full the leader's context is. */
export function ContextStrip() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const usage = useAppStore(({ agentSessionId: id, contextUsageBySession }) =>
    id ? contextUsageBySession[id] : undefined,
  );
  const view = usage && contextUsageView(usage);
  // Covers both a session without usage and a usage without a known window, where no share can be
  // given.
  if (!view) return null;
  const label = t("usagePanel.contextBarLabel");
  return (
    <Tooltip label={view.tooltip} placement="bottom">
      <div className={styles.strip} data-redline={view.isRedline || undefined}>
        <span>{label}</span>
        <Progress value={view.percent / 100} aria-label={label} />
        <span>{view.percent}%</span>
        <span className={styles.estimated}>{t("usagePanel.contextBarEstimated")}</span>
      </div>
    </Tooltip>
  );
}
