/*
 * Draws a button that shows or hides its content, either from its own state or under a parent's
 * control. If `open` is given it decides, and a press merely reports the wanted value through
 * `onToggle` until the parent passes it back.
 */
import { type ReactNode, useState } from "react";
import { classNames } from "../../kit/class-names";
import { Icon, type IconName } from "../../kit/icon";
import styles from "./collapsible.module.css";

interface CollapsibleProps {
  header: ReactNode;
  /** Drawn only while open. */
  children: ReactNode;
  /**
   * Read at the first drawing only; a later change has no effect.
   */
  defaultOpen?: boolean;
  /** Whoever gives it also keeps it, and hears of each press. */
  open?: boolean;
  onToggle?: (open: boolean) => void;
  chevron?: "start" | "end" | "none";
  icons?: { open: IconName; closed: IconName };
  className?: string;
}

const ICONS = { open: "expand_less", closed: "expand_more" } as const;

/** A header that shows and hides what belongs to it. */
export function Collapsible({
  header,
  children,
  defaultOpen = false,
  open,
  onToggle,
  chevron = "end",
  icons = ICONS,
  className,
}: CollapsibleProps) {
  const [own, setOwn] = useState(defaultOpen);
  // With `??` an `open` of false still counts as given and keeps the content hidden.
  const isOpen = open ?? own;
  const sign = <Icon name={isOpen ? icons.open : icons.closed} small className={styles.chevron} />;
  const toggle = () => {
    setOwn(!isOpen);
    onToggle?.(!isOpen);
  };
  return (
    <div className={classNames(styles.collapsible, className)}>
      <button type="button" className={styles.header} aria-expanded={isOpen} onClick={toggle}>
        {chevron === "start" && sign}
        {header}
        {chevron === "end" && sign}
      </button>
      {isOpen && <div className={styles.body}>{children}</div>}
    </div>
  );
}
