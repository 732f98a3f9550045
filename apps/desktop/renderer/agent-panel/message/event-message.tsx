import { Fold, useFold } from "../../kit/fold";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import type { AgentMessage } from "../records";
import styles from "./message.module.css";
import type { AgentMessageItemProps } from "./message-item";
import { TruncateFromHereButton } from "./truncate-button";

const EVENT_KINDS: readonly unknown[] = ["chain_completed_event", "bg_completed_event"];

export const isEventMessage = ({ role, kind }: AgentMessage): boolean => role === "user" && EVENT_KINDS.includes(kind);

/** What the application tells the agent in the author's place: its name, and all of it for who wants to know. */
export function EventMessage({ message, canTruncateFrom, onTruncateFrom }: AgentMessageItemProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const fold = useFold(false);
  const name = /^\[([^\]·]+)/.exec(message.content)?.[1]?.trim() ?? message.content;
  return (
    <article className={styles.message}>
      <div className={styles.from}>
        <Fold {...fold}>{name}</Fold>
        {canTruncateFrom && onTruncateFrom && (
          <TruncateFromHereButton t={t} onClick={() => onTruncateFrom(message.id)} />
        )}
      </div>
      {fold.open && <p className={styles.event}>{message.content}</p>}
    </article>
  );
}
