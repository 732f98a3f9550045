/*
 * Draws a titled sheet on Base UI's dialog while the caller holds the open state. The closing
 * button and Escape both end in `onClose`, and the sheet stays until the caller passes `open` as
 * false. It isn't modal and ignores presses beside it, so working on the page doesn't dismiss it.
 */
import { Dialog } from "@base-ui/react/dialog";
import { type ReactNode, useRef } from "react";
import { classNames } from "./class-names";
import styles from "./drawer.module.css";
import { IconButton } from "./icon-button";

interface DrawerProps {
  open: boolean;
  /** The closing button, or Escape. */
  onClose: () => void;
  title: string;
  closeLabel: string;
  className?: string;
  children: ReactNode;
}

/** Slides in at the end of the window and leaves the page usable beside it. */
export function Drawer({ open, onClose, title, closeLabel, className, children }: DrawerProps) {
  // Given as `initialFocus`, so that the sheet itself takes the focus on opening and not the
  // closing button in its header.
  const sheet = useRef<HTMLDivElement>(null);
  return (
    <Dialog.Root open={open} onOpenChange={(next) => !next && onClose()} modal={false} disablePointerDismissal>
      <Dialog.Portal>
        <Dialog.Popup ref={sheet} initialFocus={sheet} className={classNames(styles.drawer, className)}>
          <header>
            <Dialog.Title>{title}</Dialog.Title>
            <Dialog.Close render={<IconButton icon="close" label={closeLabel} />} />
          </header>
          <div className={styles.body}>{children}</div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
