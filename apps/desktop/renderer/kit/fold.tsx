import { type ComponentProps, useState } from "react";
import { classNames } from "./class-names";
import styles from "./fold.module.css";
import { Icon } from "./icon";

interface FoldProps extends Omit<ComponentProps<"button">, "onToggle"> {
  open: boolean;
  onToggle: () => void;
}

/** The line that shows and hides what lies below it. The caller draws that part while it is open. */
export function Fold({ open, onToggle, className, children, ...rest }: FoldProps) {
  return (
    <button
      type="button"
      {...rest}
      data-kit="fold"
      aria-expanded={open}
      className={classNames(styles.fold, className)}
      onClick={onToggle}
    >
      <Icon name={open ? "expand_more" : "chevron_right"} />
      {children}
    </button>
  );
}

/** Whether a fold is open: as `defaultOpen` says, until the author has chosen. */
export function useFold(defaultOpen: boolean): Pick<FoldProps, "open" | "onToggle"> {
  const [chosen, setChosen] = useState<boolean>();
  const open = chosen ?? defaultOpen;
  return { open, onToggle: () => setChosen(!open) };
}
