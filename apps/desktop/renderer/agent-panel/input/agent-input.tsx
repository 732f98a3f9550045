/*
 * Stacks the cards that put questions to the author above either the composer or, in a read-only
 * view, a banner that leads back to the parent conversation. The store alone decides between the
 * two, and the cards are mounted in both cases. The composer reads one busy flag and hands it to
 * the toolbar and the message box, so that they agree.
 */
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { AgentConfirmCard } from "../list/confirm-card";
import { AgentPassageResolveCard } from "../list/passage-card";
import styles from "./agent-input.module.css";
import { AttachedChips } from "./attached-chips";
import { InputToolbar } from "./input-toolbar";
import { MessageBox } from "./message-box";

/** The foot of the conversation: what waits for an answer, and the next message. */
export function AgentInput() {
  const isReadonly = useAppStore((state) => state.agentViewReadonly);
  return (
    <div className={styles.composer}>
      <div className={styles.questions}>
        <AgentConfirmCard />
        <AgentPassageResolveCard />
      </div>
      {isReadonly ? <ReadonlyBanner /> : <Composer />}
    </div>
  );
}

function Composer() {
  // Covers a run in the active session as well as a switch between sessions. Reduced to one value,
  // it causes a render only when the result changes.
  const isBusy = useAppStore((state) => state.activeSessionRunning || state.sessionSwitching);
  return (
    <div className={styles.box}>
      <AttachedChips />
      <InputToolbar isBusy={isBusy} />
      <MessageBox isBusy={isBusy} />
    </div>
  );
}

/** In place of the composer while a child agent's conversation is looked at. */
function ReadonlyBanner() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const back = t("agent.childViewBack");
  return (
    <div className={styles.banner} role="status">
      <Icon name="visibility" />
      <span>{t("agent.childViewReadonlyBanner")}</span>
      <Button small icon="undo" title={back} onClick={() => useAppStore.getState().returnToParentSession()}>
        {back}
      </Button>
    </div>
  );
}
