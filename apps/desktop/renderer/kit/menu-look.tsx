/*
 * Draws the parts of a menu as plain elements with roles and classes, and keeps no state of its
 * own. `Menu` and `MenuItem` hand the sheet and the entry to Base UI through `render`, and the
 * behaviour arrives as props.
 */
import type { ComponentProps, ReactNode } from "react";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import styles from "./menu.module.css";

/** The drawn menu without any behaviour, for menus that have their own. Others take `Menu`. */
export function MenuSheet({ className, ...rest }: ComponentProps<"div">) {
  return <div role="menu" {...rest} className={classNames(styles.menu, className)} />;
}

export interface MenuEntryProps extends ComponentProps<"button"> {
  icon?: IconName;
  /** The key or chord that does the same. */
  shortcut?: ReactNode;
  danger?: boolean;
}

export function MenuEntry({ icon, shortcut, danger, className, children, ...rest }: MenuEntryProps) {
  // `rest` carries the handlers and attributes from outside; without it the entry would be drawn
  // but do nothing. It follows `type` and `role`, so a caller can replace both, while `className`
  // is joined to the entry's own.
  return (
    <button
      type="button"
      role="menuitem"
      {...rest}
      className={classNames(styles.item, danger && styles.danger, className)}
    >
      {icon && <Icon name={icon} />}
      <span className={styles.text}>{children}</span>
      {shortcut && <span className={styles.shortcut}>{shortcut}</span>}
    </button>
  );
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return <div className={styles.heading}>{children}</div>;
}

export function MenuLine() {
  return <hr className={styles.line} />;
}
