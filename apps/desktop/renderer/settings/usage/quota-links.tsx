/*
 * Lists provider pages as buttons that hand their address to the desktop bridge, each with a note
 * beside it. An entry without an address keeps its row, but its button is disabled.
 */
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { AGY_USAGE_GUIDE_URL, GEMINI_SETTINGS_URL, GOOGLE_ONE_AI_ACTIVITY_URL } from "../outside-addresses";
import styles from "./usage-page.module.css";

/**
 * Each key is also the stem of two texts: "linkCredits" needs both usagePanel.linkCredits and
 * usagePanel.linkCreditsNote.
 */
const LINKS = [
  { key: "linkCredits", url: GOOGLE_ONE_AI_ACTIVITY_URL },
  { key: "linkUsageGuide", url: AGY_USAGE_GUIDE_URL },
  { key: "linkGemini", url: GEMINI_SETTINGS_URL },
];

/** Quotas that only their provider's own pages tell. */
export const QuotaLinks = ({ t }: { t: Lookup }) => (
  <section aria-label={t("usagePanel.linksTitle")}>
    <SettingsHeader title={t("usagePanel.linksTitle")} />
    <ul className={styles.links}>
      {LINKS.map(({ key, url }) => (
        <li key={key}>
          <Button icon="open_in_new" disabled={url === ""} onClick={() => useAppStore.desktop.openExternal(url)}>
            {t(`usagePanel.${key}`)}
          </Button>
          <span>{t(`usagePanel.${key}Note`)}</span>
        </li>
      ))}
    </ul>
  </section>
);
