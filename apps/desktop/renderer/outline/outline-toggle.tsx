import { type ReactNode, useDeferredValue } from "react";
import { Fold, useFold } from "../kit/fold";
import { IconButton } from "../kit/icon-button";
import styles from "./outline.module.css";

interface OutlineToggleProps {
  title: string;
  /** Adds a row, without opening the section. */
  addition?: { label: string; disabled: boolean; onAdd: () => void };
  place?: string;
  isHighlighted?: boolean;
  /** Made anew each time the section opens. */
  children: ReactNode;
}

/** A section that is closed at first. */
export function OutlineToggle({ title, addition, place, isHighlighted, children }: OutlineToggleProps) {
  const fold = useFold(false);
  // What has yet to be fetched must not hide the page meanwhile.
  const isReady = useDeferredValue(fold.open);
  return (
    <section className={styles.toggle} data-place={place} data-pulse={isHighlighted}>
      <header>
        <Fold {...fold}>{title}</Fold>
        {addition && (
          <IconButton icon="add" label={addition.label} disabled={addition.disabled} onClick={addition.onAdd} />
        )}
      </header>
      {fold.open && isReady && children}
    </section>
  );
}
