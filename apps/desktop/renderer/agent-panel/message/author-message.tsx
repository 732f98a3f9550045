import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./message.module.css";
import type { AgentMessageItemProps } from "./message-item";
import { References } from "./references";
import { TruncateFromHereButton } from "./truncate-button";

export function AuthorMessage({ message, canTruncateFrom, onTruncateFrom }: AgentMessageItemProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <article className={classNames(styles.message, styles.own)}>
      <div className={styles.from}>
        {canTruncateFrom && onTruncateFrom && (
          <TruncateFromHereButton t={t} onClick={() => onTruncateFrom(message.id)} />
        )}
        <b>{t("agent.you")}</b>
      </div>
      <p className={styles.text}>{message.content}</p>
      {message.references && message.references.length > 0 && <References references={message.references} t={t} />}
    </article>
  );
}
