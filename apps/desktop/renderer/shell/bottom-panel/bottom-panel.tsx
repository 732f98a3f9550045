/*
 * Draws the tabbed panel and the one view that belongs to the active tab. The active tab is held
 * in the app store, not here: a choice goes to the store's action, and the changed value comes
 * back through the subscription and decides what viewOf returns. Only that view is mounted, so
 * local state of a view is gone once another tab is chosen.
 */
import type { ReactNode } from "react";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { Tabs } from "../../kit/tabs";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import type { BottomTab } from "../../store/panels/panels-slice";
import { useAppStore } from "../../store/use-app-store";
import { LintPanel } from "../lint-panel/lint-panel";
import styles from "./bottom-panel.module.css";
import { OutputPanel } from "./output-panel";
import { TaskFeedPanel } from "./task-feed-panel";

/**
 * The order here is the order on the screen. A key is also the end of a text key, as "lint" gives
 * "bottomPanel.lint", and viewOf needs a branch for it: a key without one shows the output.
 */
const tabs: readonly { key: BottomTab; icon: IconName }[] = [
  { key: "output", icon: "output" },
  { key: "tasks", icon: "task_alt" },
  { key: "lint", icon: "fact_check" },
];

/** The panel below the page. */
export function BottomPanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const activeTab = useAppStore((state) => state.activeBottomTab);
  const { setActiveBottomTab, toggleBottomPanel } = useAppStore.getState();
  return (
    <section className={styles.panel}>
      <Tabs
        className={styles.tabs}
        aria-label={t("bottomPanel.tabsLabel")}
        value={activeTab}
        onValueChange={setActiveBottomTab}
        items={tabs.map(({ key, icon }) => ({
          value: key,
          label: (
            <>
              <Icon name={icon} small />
              {t(`bottomPanel.${key}`)}
            </>
          ),
        }))}
      />
      <IconButton
        className={styles.collapse}
        icon="expand_more"
        label={t("bottomPanel.collapse")}
        placement="left"
        onClick={toggleBottomPanel}
      />
      <div className={styles.view}>{viewOf(activeTab, t)}</div>
    </section>
  );
}

function viewOf(tab: BottomTab, t: Lookup): ReactNode {
  if (tab === "tasks") return <TaskFeedPanel />;
  if (tab === "lint") return <LintPanel t={t} />;
  return <OutputPanel />;
}
