import type { CSSProperties, HTMLAttributes, ReactNode, Ref } from "react";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import styles from "./row.module.css";
import { Tooltip } from "./tooltip";

export interface RowProps extends HTMLAttributes<HTMLElement> {
  /** "button" for a row that is only pressed; with actions of its own it takes `onOpen` instead. */
  as?: "div" | "li" | "button";
  ref?: Ref<HTMLElement>;
  /** Depth in a tree. */
  level?: number;
  /** Before the icon: a number, an arrow. */
  lead?: ReactNode;
  icon?: IconName;
  name: ReactNode;
  /** Makes the name a button that covers the row, beside the buttons in `actions`. */
  onOpen?: () => void;
  /** The row shows or hides something below it. */
  expanded?: boolean;
  /** Faint words behind the name. */
  note?: ReactNode;
  /** `IconButton`s, shown while the pointer or the focus is on the row. */
  actions?: ReactNode;
  /** Marks unsaved text; says so in words. */
  unsaved?: string;
  /** Files are held over it and may be dropped. */
  drop?: boolean;
  disabled?: boolean;
  /** Badges and marks, behind the note. */
  children?: ReactNode;
}

/** A line in a list or a tree. `aria-selected` or `aria-current` says that it is the chosen one. */
export function Row({
  as = "div",
  ref,
  level = 0,
  lead,
  icon,
  name,
  onOpen,
  expanded,
  note,
  actions,
  unsaved,
  drop,
  disabled,
  className,
  style,
  children,
  ...rest
}: RowProps) {
  // One element of three kinds; all of them take what a row gives.
  const Element = as as "div";
  const ofButton = as === "button" ? { type: "button", disabled } : { "aria-disabled": disabled || undefined };
  return (
    <Element
      {...rest}
      {...ofButton}
      ref={ref as Ref<HTMLDivElement>}
      data-kit="row"
      data-drop={drop || undefined}
      className={classNames(styles.row, className)}
      style={{ "--level": level, ...style } as CSSProperties}
    >
      {lead}
      {icon && <Icon name={icon} small />}
      {onOpen ? (
        <button
          type="button"
          className={classNames(styles.name, styles.open)}
          aria-expanded={expanded}
          disabled={disabled}
          onClick={onOpen}
        >
          {name}
        </button>
      ) : (
        <span className={styles.name}>{name}</span>
      )}
      {note && <span className={styles.note}>{note}</span>}
      {children}
      {unsaved && (
        <Tooltip label={unsaved}>
          <i className={styles.unsaved} role="img" aria-label={unsaved} />
        </Tooltip>
      )}
      {actions && <span className={styles.actions}>{actions}</span>}
    </Element>
  );
}
