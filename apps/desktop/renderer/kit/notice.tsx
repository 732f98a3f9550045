import type { ReactNode } from "react";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import styles from "./notice.module.css";

export type NoticeTone = "plain" | "work" | "warning" | "danger" | "author";

const ICONS: Record<NoticeTone, IconName> = {
  plain: "info",
  work: "info",
  warning: "warning",
  danger: "error",
  author: "approval",
};

interface NoticeProps {
  tone?: NoticeTone;
  icon?: IconName;
  /** Small `Button`s. */
  actions?: ReactNode;
  /** "alert" for a failure that has just happened. */
  role?: "alert" | "status";
  className?: string;
  children: ReactNode;
}

/** A sentence inside a page or panel that explains its state. */
export function Notice({ tone = "plain", icon, actions, role, className, children }: NoticeProps) {
  return (
    <div className={classNames(styles.notice, className)} data-tone={tone} role={role}>
      <Icon name={icon ?? ICONS[tone]} />
      <span className={styles.text}>{children}</span>
      {actions}
    </div>
  );
}
