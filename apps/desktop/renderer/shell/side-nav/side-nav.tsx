import type { ComponentProps } from "react";
import { Icon, type IconName } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import type { PageId, SidebarPanel } from "../../store/panels/panels-slice";
import { useAppStore } from "../../store/use-app-store";
import styles from "./side-nav.module.css";

interface NavItem<Id> {
  id: Id;
  icon: IconName;
  i18nKey: string;
}

const panelItems: readonly NavItem<SidebarPanel>[] = [
  { id: "explorer", icon: "folder_open", i18nKey: "nav.explorer" },
  { id: "search", icon: "search", i18nKey: "nav.search" },
  { id: "timeline", icon: "history", i18nKey: "nav.timeline" },
  { id: "world", icon: "public", i18nKey: "nav.world" },
];

const storyItems: readonly NavItem<PageId>[] = [
  { id: "overview", icon: "dashboard", i18nKey: "nav.overview" },
  { id: "outline", icon: "auto_stories", i18nKey: "nav.outline" },
  { id: "structure", icon: "account_tree", i18nKey: "nav.structure" },
  { id: "writing", icon: "edit_note", i18nKey: "nav.writing" },
  { id: "assets", icon: "perm_media", i18nKey: "nav.assets" },
  { id: "setting", icon: "menu_book", i18nKey: "nav.setting" },
  { id: "materials", icon: "inventory_2", i18nKey: "nav.materials" },
  { id: "craft", icon: "science", i18nKey: "nav.craft" },
  { id: "decon", icon: "school", i18nKey: "nav.decon" },
];

const productionItems: readonly NavItem<PageId>[] = [{ id: "image_gen", icon: "image", i18nKey: "nav.imageGen" }];

/** The last page is remembered over versions: an id without a page shows the overview. */
export const pageLabelKey = (page: PageId): string =>
  [...storyItems, ...productionItems].find(({ id }) => id === page)?.i18nKey ?? "nav.overview";

/** The rail at the left edge: side panels, pages, the agent panel and the settings. */
export function SideNav() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const activePanel = useAppStore((state) => state.activeSidebarPanel);
  const shownPage = useAppStore((state) => (state.mainView === "page" ? state.activePage : null));
  const agentPanelOpen = useAppStore((state) => state.agentPanelOpen);
  const settingsOpen = useAppStore((state) => state.settingsDialogOpen);
  const { setActiveSidebarPanel, setActivePage, toggleAgentPanel, setSettingsDialogOpen } = useAppStore.getState();

  const pageButtons = (items: readonly NavItem<PageId>[]) =>
    items.map((item) => (
      <NavButton
        key={item.id}
        icon={item.icon}
        label={t(item.i18nKey)}
        aria-current={item.id === shownPage ? "page" : undefined}
        onClick={() => setActivePage(item.id)}
      />
    ));

  return (
    <nav className={styles.rail} aria-label="Main Navigation">
      {panelItems.map((item) => (
        <NavButton
          key={item.id}
          icon={item.icon}
          label={t(item.i18nKey)}
          aria-pressed={item.id === activePanel}
          // Pressed again, a panel gives way to the project's files.
          onClick={() => setActiveSidebarPanel(item.id === activePanel ? "explorer" : item.id)}
        />
      ))}
      <hr />
      {pageButtons(storyItems)}
      <hr />
      {pageButtons(productionItems)}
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
  label: string;
}

function NavButton({ icon, label, ...rest }: NavButtonProps) {
  return (
    <Tooltip label={label}>
      <button type="button" aria-label={label} {...rest}>
        <Icon name={icon} />
      </button>
    </Tooltip>
  );
}
