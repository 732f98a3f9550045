import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import styles from "./agy-tos-risk-note.module.css";

interface AgyTosRiskNoteProps {
  t: Lookup;
  className?: string;
  /** Behind the note. */
  children?: ReactNode;
}

/** Whoever calls models through the command-line agent risks their account there. */
export function AgyTosRiskNote({ t, className, children }: AgyTosRiskNoteProps) {
  return (
    <p className={classNames(styles.note, className)}>
      <Icon name="warning" small />
      <span>
        {t("settings.cliTosRiskNote")}
        {children}
      </span>
    </p>
  );
}
