import type { ReactNode } from "react";
import styles from "./badge.module.css";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import { Tooltip } from "./tooltip";

/** Whose move it is, or how it went. "author" is the seal: it waits for the author. "settled" needs nobody any more. */
export type BadgeTone = "plain" | "settled" | "work" | "success" | "warning" | "danger" | "author";

interface BadgeProps {
  tone?: BadgeTone;
  icon?: IconName;
  /** Explains the word to the pointer. */
  hint?: string;
  className?: string;
  children: ReactNode;
}

/** A state in a word. */
export function Badge({ tone = "plain", icon, hint, className, children }: BadgeProps) {
  const badge = (
    <span data-kit="badge" data-tone={tone} className={classNames(styles.badge, className)}>
      {icon && <Icon name={icon} />}
      {children}
    </span>
  );
  if (hint === undefined) return badge;
  return (
    <Tooltip label={hint} placement="top" multiline>
      {badge}
    </Tooltip>
  );
}
