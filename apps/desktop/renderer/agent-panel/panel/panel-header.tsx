/*
 * Renders the top line of the agent panel: what the child agents and the other conversations are
 * doing, then the controls. Settings, history and new conversations are handled by the parent
 * through callbacks, while the gear and the expanded state go straight to the store. Compaction
 * goes to the desktop side, and an answer that is not a success ends in a toast.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { useShallow } from "zustand/react/shallow";
import { Badge, type BadgeTone } from "../../kit/badge";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { Select } from "../../kit/select";
import { Tooltip } from "../../kit/tooltip";
import { errorText } from "../../locales/error-text";
import { translate } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { HelpMark } from "../help-mark";
import { GEAR_OPTIONS } from "../settings/gear-options";
import { ChildActivityMark } from "./child-activity-mark";
import { otherSessionCounts } from "./other-sessions";
import styles from "./panel-header.module.css";

/**
 * The parent owns what is open; the header reflects it in the pressed state of two buttons and
 * reports the clicks.
 */
interface PanelHeaderProps {
  isSettingsOpen: boolean;
  isHistoryOpen: boolean;
  onSettings: () => void;
  onNewConversation: () => void;
  onHistory: () => void;
}

export function PanelHeader(props: PanelHeaderProps) {
  const { isSettingsOpen, isHistoryOpen, onSettings, onNewConversation, onHistory } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const gear = useAppStore((state) => state.agentParticipationGear);
  // While this is true the gear cannot be changed and no compaction can be started.
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  const sessionId = useAppStore((state) => state.agentSessionId);
  const isExpanded = useAppStore((state) => state.agentExpanded);
  // Taken without a subscription, since these are functions to call and not values to show.
  const { setAgentParticipationGear, toggleAgentExpanded } = useAppStore.getState();
  return (
    <header className={styles.header}>
      <h2>{t("agent.title")}</h2>
      <div className={styles.activity}>
        <ChildActivityMark />
        <OtherSessions />
      </div>
      <div className={styles.actions}>
        <Tooltip label={t("agent.gearTitle")} placement="bottom">
          <span>
            <Select
              quiet
              aria-label={t("agent.gearTitle")}
              value={gear}
              onValueChange={(value) => setAgentParticipationGear(value)}
              options={GEAR_OPTIONS.map(({ value, key }) => ({ value, label: t(key) }))}
              disabled={isRunning}
            />
          </span>
        </Tooltip>
        <HelpMark text={t("agent.gearHelp")} placement="bottom" />
        <span className={styles.gap} />
        <IconButton
          icon="compress"
          label={t("agent.compactContext")}
          disabled={!sessionId || isRunning}
          onClick={() => sessionId && void compactContext(sessionId)}
        />
        <IconButton
          icon={isExpanded ? "close_fullscreen" : "open_in_full"}
          label={t(isExpanded ? "workspace.collapseWorkbench" : "workspace.expandWorkbench")}
          aria-pressed={isExpanded}
          onClick={toggleAgentExpanded}
        />
        <IconButton icon="settings" label={t("agent.settings")} aria-pressed={isSettingsOpen} onClick={onSettings} />
        <IconButton icon="add" label={t("agent.newConversation")} onClick={onNewConversation} />
        <IconButton icon="history" label={t("agent.history")} aria-pressed={isHistoryOpen} onClick={onHistory} />
      </div>
    </header>
  );
}

/** What other conversations do or wait for meanwhile. */
function OtherSessions() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Each call gives a new object. The shallow comparison looks at the three numbers in it, so a
  // store change that leaves them alone does not render this again.
  const counts = useAppStore(useShallow(otherSessionCounts));
  // Gives false for a count of zero, which React renders as nothing. The number is repeated in the
  // label, because the image role hides the content from assistive technology.
  const badge = (count: number, icon: IconName, tone: BadgeTone, label: string): ReactNode =>
    count > 0 && (
      <Tooltip label={label} placement="bottom">
        <span role="img" aria-label={`${label} ${count}`}>
          <Badge tone={tone}>
            <Icon name={icon} turning={icon === "progress_activity"} />
            {count}
          </Badge>
        </span>
      </Tooltip>
    );
  // Without this an empty wrapper would stay in the header when the badges have all fallen away.
  if (counts.running + counts.awaiting_confirm + counts.awaiting_review === 0) return null;
  return (
    <div className={styles.others}>
      {badge(counts.running, "progress_activity", "work", t("agent.badgeRunning"))}
      {badge(counts.awaiting_confirm, "pending_actions", "author", t("agent.badgeAwaitingConfirm"))}
      {badge(counts.awaiting_review, "rate_review", "author", t("agent.badgeAwaitingReview"))}
    </div>
  );
}

/**
 * Success is silent. This runs outside of rendering, so it reads the locale from the store, and
 * does so after the answer, to use the language of that moment.
 */
async function compactContext(sessionId: string): Promise<void> {
  // Brings a rejected call into the same shape as a negative answer, so that one path below
  // reports both. An error that reads "timeout" becomes "agent.compactFailed: timeout".
  const answer = await useAppStore.desktop
    .compactAgentSession(sessionId)
    .catch((error) => ({ ok: false as const, error: `agent.compactFailed: ${errorMessage(error)}` }));
  if (answer.ok) return;
  const { resolvedLocale } = useAppStore.getState();
  const text = errorText(answer.error, (key, params) => translate(resolvedLocale, key, params));
  // The prefix tells the two kinds apart: a failed compaction shows as an error, any other
  // negative answer as information.
  useToastStore.getState().showToast(text, answer.error.startsWith("agent.compactFailed") ? "error" : "info", 6000);
}
