/*
 * Draws one message of the author with its words, its references and, where allowed, a button to
 * truncate the conversation from there. The content is split into the bare words and the
 * references written into it, and this is redone only when the content changes. Those references
 * are then joined with the ones the message carries as data.
 */
import { readAttachedMessage } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./message.module.css";
import type { AgentMessageItemProps } from "./message-item";
import { References } from "./references";
import { TruncateFromHereButton } from "./truncate-button";

export function AuthorMessage({ message, canTruncateFrom, onTruncateFrom }: AgentMessageItemProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // A message that was sent just now has its references beside it, one of a stored conversation tells of them in its text.
  const { attached, words } = useMemo(() => readAttachedMessage(message.content), [message.content]);
  // Only pictures named in the text are left out; those in message.references stay. A chapter and
  // a picture in the text plus one picture reference make two entries, the chapter first.
  const references = [...attached.filter(({ type }) => type !== "image"), ...(message.references ?? [])];
  return (
    <article className={classNames(styles.message, styles.own)}>
      <div className={styles.from}>
        {canTruncateFrom && onTruncateFrom && (
          <TruncateFromHereButton t={t} onClick={() => onTruncateFrom(message.id)} />
        )}
        <b>{t("agent.you")}</b>
      </div>
      <p className={styles.text}>{words}</p>
      {references.length > 0 && <References references={references} t={t} />}
    </article>
  );
}
