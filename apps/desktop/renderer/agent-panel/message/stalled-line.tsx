/*
 * Draws the status line, marked by an hourglass, for a stream that has stalled.
 */
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import styles from "./message.module.css";

export const StalledLine = ({ t }: { t: Lookup }) => (
  <p className={styles.line} role="status">
    <Icon name="hourglass_top" small />
    {t("agent.streamStalled")}
  </p>
);
