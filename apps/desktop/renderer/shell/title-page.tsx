/*
 * Renders a page without any controls from two store values, the locale and the app's version.
 */
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./title-page.module.css";

/** What the window shows while no work is open. */
export function TitlePage() {
  const locale = useAppStore((state) => state.resolvedLocale);
  // While this is empty the version's label is left out too, not shown without a number.
  const version = useAppStore((state) => state.appVersion);
  const { t } = useI18n(locale);
  // Names the language in that language itself: "en" gives "English", "de" gives "Deutsch".
  const language = new Intl.DisplayNames(locale, { type: "language" }).of(locale);

  return (
    <main className={styles.page}>
      <header className={styles.title}>
        <h1>{t("welcome.brand")}</h1>
      </header>
      <p className={styles.tagline}>{t("welcome.tagline")}</p>
      <footer className={styles.colophon}>
        <span>{version && `${t("settings.currentVersion")} ${version}`}</span>
        <span>{language}</span>
      </footer>
    </main>
  );
}
