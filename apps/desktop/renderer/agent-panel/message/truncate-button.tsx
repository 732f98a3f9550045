/*
 * Draws a scissors button with a translated label and leaves the cutting itself to the caller's
 * `onClick`.
 */
import { IconButton } from "../../kit/icon-button";
import type { Lookup } from "../../locales/translate";
import styles from "./message.module.css";

/** Cuts the conversation off before this message. */
export function TruncateFromHereButton({ onClick, t }: { onClick: () => void; t: Lookup }) {
  return (
    <IconButton icon="content_cut" label={t("agent.truncateFromHere")} className={styles.truncate} onClick={onClick} />
  );
}
