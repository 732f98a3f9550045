/*
 * Renders the composer's row of controls: the menu for attachments, then two selects, each with a
 * help mark behind it. The selects hold no choice of their own. Value and setter both come from
 * the app store, so a choice goes into the store and comes back through the subscription. The two
 * tables fix which options are offered and in what order; their labels are looked up at each
 * render and so follow the language. A busy run disables both selects.
 */
import type { BehaviorMode, PermissionMode } from "@tessary/shared-contracts";
import { Select } from "../../kit/select";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { HelpMark } from "../help-mark";
import { AttachMenu } from "./attach-menu";
import styles from "./input-toolbar.module.css";

/**
 * The type rejects a misspelled mode, but not a missing one: a mode without a row here is simply
 * not offered.
 */
const MODE_KEYS: readonly { value: PermissionMode; key: string }[] = [
  { value: "readonly", key: "agent.modeMicro" },
  { value: "suggest", key: "agent.modeHalfAuto" },
  { value: "auto", key: "agent.modeFull" },
];

const BEHAVIOR_MODE_KEYS: readonly { value: BehaviorMode; key: string }[] = [
  { value: "normal", key: "agent.modeNormal" },
  { value: "discuss", key: "agent.modeDiscuss" },
  { value: "plan", key: "agent.modePlan" },
];

/** What the next message carries, what the agent may change, and how it goes about its work. */
export function InputToolbar({ isBusy }: { isBusy: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const mode = useAppStore((state) => state.agentMode);
  const behavior = useAppStore((state) => state.agentBehaviorMode);
  // Read without a subscription, since only the two values above need to cause a new render.
  const { setAgentMode, setAgentBehaviorMode } = useAppStore.getState();
  const permissionHelp = t("agent.permissionModeHelp");

  return (
    <div className={styles.toolbar}>
      <AttachMenu />
      <Select
        quiet
        // The help's first line says what is chosen here.
        aria-label={permissionHelp.split("\n")[0]}
        value={mode}
        onValueChange={setAgentMode}
        options={MODE_KEYS.map(({ value, key }) => ({ value, label: t(key) }))}
        disabled={isBusy}
      />
      <HelpMark text={permissionHelp} placement="top" />
      <Tooltip label={t("agent.behaviorModeTitle")} placement="top">
        <span className={styles.choice}>
          <Select
            quiet
            aria-label={t("agent.behaviorModeTitle")}
            value={behavior}
            onValueChange={setAgentBehaviorMode}
            options={BEHAVIOR_MODE_KEYS.map(({ value, key }) => ({ value, label: t(key) }))}
            disabled={isBusy}
          />
        </span>
      </Tooltip>
      <HelpMark text={t("agent.behaviorModeHelp")} placement="top" />
    </div>
  );
}
