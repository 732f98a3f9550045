/*
 * Shows the app's name and version and a grid of cards: three open an address outside the app, the
 * last one copies a group number. A card gets its text, its click and whether its target is known
 * as props, and one without a known target is disabled.
 */
import icon from "../../icon.svg";
import { Icon, type IconName } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { DEVELOPER_URL, FEEDBACK_URL, HOMEPAGE_URL, QQ_GROUP } from "../outside-addresses";
import styles from "./about-page.module.css";

export function AboutSettingsPage({ t }: { t: Lookup }) {
  const appVersion = useAppStore((state) => state.appVersion);
  // Spread into a card, this keeps the address that is checked and the address that is opened the
  // same.
  const opens = (url: string) => ({ isKnown: url !== "", onClick: () => useAppStore.desktop.openExternal(url) });
  return (
    <div className={styles.about}>
      <header>
        <img src={icon} alt="" />
        <h2>Tessary</h2>
        {appVersion && <small>v{appVersion}</small>}
        <p>{t("settings.aboutTagline")}</p>
      </header>
      <div className={styles.cards}>
        <AboutCard
          icon="home"
          label={t("settings.aboutHomepage")}
          value={displayUrl(HOMEPAGE_URL)}
          {...opens(HOMEPAGE_URL)}
        />
        <AboutCard
          icon="code"
          label={t("settings.aboutDeveloper")}
          value={displayUrl(DEVELOPER_URL)}
          {...opens(DEVELOPER_URL)}
        />
        <AboutCard
          icon="forum"
          label={t("settings.aboutFeedback")}
          value={t("settings.aboutFeedbackValue")}
          {...opens(FEEDBACK_URL)}
        />
        <AboutCard
          icon="groups"
          label={t("settings.aboutQQGroup")}
          value={QQ_GROUP}
          action="content_copy"
          hoverText={t("settings.aboutCopied")}
          isKnown={QQ_GROUP !== ""}
          onClick={() => void copyGroup(t("settings.aboutCopied"))}
        />
      </div>
      <p>{t("settings.aboutLicenseNotice")}</p>
    </div>
  );
}

interface AboutCardProps {
  icon: IconName;
  label: string;
  value: string;
  action?: IconName;
  hoverText?: string;
  isKnown: boolean;
  onClick: () => void;
}

/**
 * The arrow icon for leaving the app is the default; the copying card replaces it with its own. A
 * disabled card gets false as its tooltip label, so it does not promise what a click cannot do.
 */
function AboutCard({ icon, label, value, action = "open_in_new", hoverText, isKnown, onClick }: AboutCardProps) {
  return (
    <Tooltip label={isKnown && hoverText} placement="top">
      <button type="button" className={styles.card} disabled={!isKnown} onClick={onClick}>
        <Icon name={icon} />
        <span>
          {label}
          <small>{value}</small>
        </span>
        <Icon name={action} small />
      </button>
    </Tooltip>
  );
}

/**
 * Cuts a leading http or https scheme from the text on the card only; the click still opens the
 * full address.
 */
const displayUrl = (link: string): string => link.replace(/^https?:\/\//, "");

/**
 * The message comes in translated, as there is no lookup out here. The toast waits for the
 * clipboard, so it appears only when the text has been written.
 */
async function copyGroup(message: string) {
  try {
    await navigator.clipboard.writeText(QQ_GROUP);
    useToastStore.getState().showToast(message, "success");
  } catch (error) {
    // The browser may refuse the clipboard, for example without focus. The rejection ends here,
    // because the caller does not wait for the promise.
    console.warn("[about] nothing was copied:", error);
  }
}
