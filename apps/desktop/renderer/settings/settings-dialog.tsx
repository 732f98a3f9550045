/*
 * Frames the pages of the settings: a list to choose from on the left of control, and the chosen
 * page drawn from the shared table. The dialog keeps only the id of the active page; the content
 * comes from that page's `view`, called with the translator of the current language.
 */
import { useState } from "react";
import { Dialog } from "../kit/dialog";
import { IconButton } from "../kit/icon-button";
import { Row } from "../kit/row";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./settings-dialog.module.css";
import { SETTINGS_PAGES, type SettingsPageId } from "./settings-pages";

/** Every setting of the application. What is changed here counts at once: closing neither saves nor takes back. */
export function SettingsDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The store is read once, on mount, so a start page set later does not move a dialog that is
  // already open.
  const [activePage, setActivePage] = useState<SettingsPageId>(() => useAppStore.getState().settingsStartPage);
  const page = SETTINGS_PAGES.find(({ id }) => id === activePage);
  // Changing the page unmounts the former one with its local state, so a research draft that was
  // not saved is gone. Clicking the active entry again changes no key and keeps it.
  return (
    <Dialog open bare onClose={onClose} title={t("nav.settings")} className={styles.settings}>
      <header>
        {t("nav.settings")}
        <IconButton large icon="close" label={t("fileEditor.close")} onClick={onClose} />
      </header>
      <nav aria-label={t("nav.settings")}>
        {SETTINGS_PAGES.map(({ id, icon, labelKey }) => (
          <Row
            key={id}
            as="button"
            icon={icon}
            name={t(labelKey)}
            aria-current={id === activePage}
            onClick={() => setActivePage(id)}
          />
        ))}
      </nav>
      {/* Each page begins anew, at its top. */}
      <div key={activePage} className={styles.page}>
        {page?.view(t)}
      </div>
    </Dialog>
  );
}
