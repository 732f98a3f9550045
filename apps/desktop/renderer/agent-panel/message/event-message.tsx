/*
 * Shows a message that carries the user role but comes from the application: a fold headed by the
 * event's translated name, with the full content below it while open. One map decides both which
 * kinds count as events and how they are called, so `isEventMessage` and the heading can't drift
 * apart.
 */
import { Fold, useFold } from "../../kit/fold";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import type { AgentMessage } from "../records";
import styles from "./message.module.css";
import type { AgentMessageItemProps } from "./message-item";
import { TruncateFromHereButton } from "./truncate-button";

/**
 * Keyed by `unknown` so that whatever a message has as `kind`, undefined included, can be looked
 * up without a cast.
 */
const EVENT_NAMES: ReadonlyMap<unknown, string> = new Map([
  ["chain_completed_event", "agent.chainCompletedEvent"],
  ["bg_completed_event", "agent.bgCompletedEvent"],
]);

export const isEventMessage = ({ role, kind }: AgentMessage): boolean => role === "user" && EVENT_NAMES.has(kind);

/** What the application tells the agent in the author's place: its name, and all of it for who wants to know. */
export function EventMessage({ message, canTruncateFrom, onTruncateFrom }: AgentMessageItemProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const fold = useFold(false);
  return (
    <article className={styles.message}>
      <div className={styles.from}>
        <Fold {...fold}>{t(EVENT_NAMES.get(message.kind) ?? "")}</Fold>
        {canTruncateFrom && onTruncateFrom && (
          <TruncateFromHereButton t={t} onClick={() => onTruncateFrom(message.id)} />
        )}
      </div>
      {fold.open && <p className={styles.event}>{message.content}</p>}
    </article>
  );
}
