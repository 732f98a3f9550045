/*
 * Draws the header of the window from the brand, the menu bar and the notification center. It also
 * hands the shortcut table to the hook for global shortcuts, so the shortcuts depend on this
 * component being mounted. The version label appears once the store holds a version.
 */
import icon from "../../icon.svg";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { shortcuts } from "../shortcuts/shortcut-table";
import { useGlobalShortcuts } from "../shortcuts/use-global-shortcuts";
import { MenuBar } from "./menu-bar";
import { NotificationCenter } from "./notification-center";
import styles from "./top-bar.module.css";

/** The strip across the top of the window. */
export function TopBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const version = useAppStore((state) => state.appVersion);
  useGlobalShortcuts(shortcuts);
  return (
    <header className={styles.bar}>
      <span className={styles.brand}>
        <img src={icon} alt="" />
        <b>{t("welcome.brand")}</b>
        {version && <small>v{version}</small>}
      </span>
      <MenuBar />
      <NotificationCenter />
    </header>
  );
}
