/*
 * Fills a conversation that has no messages yet with a title, a hint and a button for each chip
 * key. A press sends the chip's translated label as the message itself, so rewording a label also
 * changes what the agent is asked.
 */
import { Button } from "../../kit/button";
import { EmptyState } from "../../kit/empty-state";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./empty-conversation.module.css";

const CHIP_KEYS = ["agent.emptyChipPerson", "agent.emptyChipWorld", "agent.emptyChipHook"];

/** Three ways to begin. */
export function EmptyConversation() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <EmptyState
      className={styles.empty}
      title={
        <>
          <Icon name="smart_toy" />
          {t("agent.emptyTitle")}
        </>
      }
      text={t("agent.emptyHint")}
      actions={CHIP_KEYS.map((key) => (
        <Button key={key} onClick={() => void useAppStore.getState().sendAgentMessage(t(key))}>
          {t(key)}
        </Button>
      ))}
    />
  );
}
