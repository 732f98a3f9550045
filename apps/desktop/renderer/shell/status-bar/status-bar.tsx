/*
 * Builds the foot of the workspace out of store state: the page's name, the version note, the save
 * state and the agent's state. The save and agent parts subscribe for themselves, so a change of
 * theirs renders that part alone and not the whole bar. After a failed save the retry button only
 * sends an event on the window, and what follows comes back through `saveStatus`.
 */
import { Icon } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { AUTOSAVE_RETRY_EVENT } from "../autosave";
import { formatMoment } from "../format-moment";
import { pageOf } from "../lazy-pages";
import styles from "./status-bar.module.css";
import { VersionNote } from "./version-note";

const SAVED_AT = { hour: "2-digit", minute: "2-digit" } as const;

/** The strip across the foot of the workspace. */
export function StatusBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Also the key of `VersionNote`: another project mounts it afresh, so a half-typed note and the
  // former count do not carry over.
  const projectPath = useAppStore((state) => state.currentProject?.path);
  const activePage = useAppStore((state) => state.activePage);
  // An active path without an open tab shows no file, and the page's name stays. The selector
  // gives a boolean, so typing in a tab renders the bar again only when the answer flips.
  const showsFile = useAppStore((state) => state.openFiles.some((tab) => tab.path === state.activeFilePath));
  return (
    <footer className={styles.bar}>
      {!showsFile && <span>{t(pageOf(activePage).i18nKey)}</span>}
      {projectPath && <VersionNote key={projectPath} projectPath={projectPath} />}
      <span className={styles.end}>
        <SaveState />
      </span>
      <AgentState />
    </footer>
  );
}

function SaveState() {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  const saveStatus = useAppStore((state) => state.saveStatus);
  const lastSavedAt = useAppStore((state) => state.lastSavedAt);
  if (saveStatus === "saving") {
    return (
      <>
        <Icon name="sync" turning />
        {t("statusBar.saving")}
      </>
    );
  }
  if (saveStatus === "error") {
    return (
      <Tooltip label={t("statusBar.saveRetry")} placement="top">
        <button
          type="button"
          className={styles.failed}
          onClick={() => window.dispatchEvent(new Event(AUTOSAVE_RETRY_EVENT))}
        >
          <Icon name="error" />
          {t("statusBar.saveFailed")}
        </button>
      </Tooltip>
    );
  }
  // Compared with null and not by truthiness, so a time of 0 would still be shown.
  if (saveStatus !== "saved" || lastSavedAt === null) return null;
  return (
    <>
      <Icon name="cloud_done" />
      {t("statusBar.savedAt", { time: formatMoment(new Date(lastSavedAt).toISOString(), locale, SAVED_AT) })}
    </>
  );
}

function AgentState() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  const hasSession = useAppStore((state) => Boolean(state.agentSessionId));
  if (!isRunning && !hasSession) return null;
  // `|| undefined` leaves the attribute out when idle; React would write `false` as the text
  // "false", which a bare `[data-running]` selector still matches.
  return (
    <span data-running={isRunning || undefined}>
      <Icon name="smart_toy" />
      {t(isRunning ? "statusBar.agentRunning" : "statusBar.agentIdle")}
    </span>
  );
}
