/*
 * Shows the app's icon, name, version and tagline in a dialog, with its texts in the language of
 * the window.
 */
import icon from "../../icon.svg";
import { Dialog } from "../../kit/dialog";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./about-dialog.module.css";

export function AboutDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // While this is empty, a dash stands in its place: "v—".
  const version = useAppStore((state) => state.appVersion);
  return (
    <Dialog open onClose={onClose} title={t("topbar.about")} closeLabel={t("fileEditor.close")}>
      <div className={styles.about}>
        <img src={icon} alt="" />
        <b>{t("welcome.brand")}</b>
        <small>v{version || "—"}</small>
        <p>{t("welcome.tagline")}</p>
      </div>
    </Dialog>
  );
}
