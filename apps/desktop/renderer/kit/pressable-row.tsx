import type { MouseEvent, ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./pressable-row.module.css";

interface PressableRowProps {
  /** The button that the keyboard reaches. */
  name: ReactNode;
  /** Its whole text, when it can be cut off. */
  title?: string;
  /** Below the name. */
  text?: ReactNode;
  onOpen: () => void;
  expanded?: boolean;
  className?: string;
  /** The other cells, with buttons of their own. */
  children?: ReactNode;
}

/** A row of several cells that opens when it is pressed anywhere but on its own buttons. */
export function PressableRow({ name, title, text, onOpen, expanded, className, children }: PressableRowProps) {
  const press = ({ target, currentTarget }: MouseEvent<HTMLElement>) => {
    // Menus of the row lie elsewhere in the page, but their presses arrive here too.
    if (!(target instanceof Element) || !currentTarget.contains(target)) return;
    const button = target.closest("button, a, input, select, textarea");
    if (!button || button.hasAttribute("data-opens-row")) onOpen();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a larger target for its button, which the keyboard presses
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div data-kit="row" className={classNames(styles.row, className)} onClick={press}>
      <div className={styles.name}>
        <button type="button" data-opens-row aria-expanded={expanded} title={title}>
          {name}
        </button>
        {text && <p>{text}</p>}
      </div>
      {children}
    </div>
  );
}
