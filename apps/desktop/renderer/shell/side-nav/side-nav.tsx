/*
 * Draws the navigation rail from two tables, one of side panels and one of pages, followed by
 * fixed buttons for the agent panel and the settings. What is pressed or current comes from the
 * store, and each click only calls a store action, so the rail keeps no state of its own. All
 * buttons go through one component that gives them a tooltip and ignores the second click of a
 * double click.
 */
import { type ComponentProps, Fragment } from "react";
import { Icon, type IconName } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { mainPages, sidePanels } from "../lazy-pages";
import styles from "./side-nav.module.css";

/** The rail at the left edge: side panels, pages, the agent panel and the settings. */
export function SideNav() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const activePanel = useAppStore((state) => state.activeSidebarPanel);
  // Null while the main view shows something other than a page, so that no button is marked as
  // current for a page that is out of sight.
  const shownPage = useAppStore((state) => (state.mainView === "page" ? state.activePage : null));
  const agentPanelOpen = useAppStore((state) => state.agentPanelOpen);
  const settingsOpen = useAppStore((state) => state.settingsDialogOpen);
  // Actions are read once per render without subscribing; only the values above cause a new
  // render.
  const { setActiveSidebarPanel, setActivePage, toggleAgentPanel, setSettingsDialogOpen } = useAppStore.getState();

  return (
    <nav className={styles.rail} aria-label="Main Navigation">
      {keysOf(sidePanels).map((id) => (
        <NavButton
          key={id}
          icon={sidePanels[id].icon}
          label={t(sidePanels[id].i18nKey)}
          aria-pressed={id === activePanel}
          // Pressed again, a panel gives way to the project's files.
          onClick={() => setActiveSidebarPanel(id === activePanel ? "explorer" : id)}
        />
      ))}
      {keysOf(mainPages).map((id) => (
        <Fragment key={id}>
          {mainPages[id].startsGroup && <hr />}
          <NavButton
            icon={mainPages[id].icon}
            label={t(mainPages[id].i18nKey)}
            aria-current={id === shownPage ? "page" : undefined}
            onClick={() => setActivePage(id)}
          />
        </Fragment>
      ))}
      <hr />
      <NavButton
        icon="assistant"
        label={t("workspace.agentPanel")}
        aria-pressed={agentPanelOpen}
        onClick={toggleAgentPanel}
      />
      <NavButton
        icon="settings"
        label={t("nav.settings")}
        aria-pressed={settingsOpen}
        onClick={() => setSettingsDialogOpen(true)}
      />
    </nav>
  );
}

interface NavButtonProps extends ComponentProps<"button"> {
  icon: IconName;
  /**
   * Serves as the tooltip and as the accessible name, since the button itself shows only an icon.
   */
  label: string;
}

/** The second press of a double click would take back what the first has opened. */
function NavButton({ icon, label, onClick, ...rest }: NavButtonProps) {
  // `onClick` stands after the spread, so the guard cannot be overridden by it. Clicks with detail
  // 1 or 3 pass and 2 is dropped; a press by keyboard has detail 0 and passes too.
  return (
    <Tooltip label={label}>
      <button type="button" aria-label={label} {...rest} onClick={(event) => event.detail !== 2 && onClick?.(event)}>
        <Icon name={icon} />
      </button>
    </Tooltip>
  );
}

/**
 * `Object.keys` is typed as plain strings; the cast holds as long as the table has no keys beyond
 * its type. The order of the table is the order of the buttons.
 */
const keysOf = <Key extends string>(record: Readonly<Record<Key, unknown>>) => Object.keys(record) as Key[];
