import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { classNames } from "../../kit/class-names";
import { useLayer } from "../../kit/layers";
import { isComposing } from "../keys";
import styles from "./page-dialog.module.css";
import { useOverlayDismiss } from "./use-overlay-dismiss";

interface PageDialogProps {
  title: string;
  /** A press beside the dialog. Without it that does nothing. */
  onClose?: () => void;
  /** Without it the key does nothing. */
  onEscape?: () => void;
  className?: string;
  /** With a head of its own. */
  children: ReactNode;
}

/**
 * A dialog that belongs to its page: it covers the main column, and the rest of the window stays usable. Draw it beside
 * the page's content, and make that `inert` meanwhile.
 */
export function PageDialog({ title, onClose, onEscape, className, children }: PageDialogProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const isForThis = useLayer(true);
  const latest = useRef({ onEscape, isForThis });
  useLayoutEffect(() => {
    latest.current = { onEscape, isForThis };
  });

  useEffect(() => {
    const opener = document.activeElement;
    sheet.current?.focus();
    const hearKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return;
      if (latest.current.isForThis(event)) latest.current.onEscape?.();
    };
    window.addEventListener("keydown", hearKey);
    return () => {
      window.removeEventListener("keydown", hearKey);
      if (opener instanceof HTMLElement) opener.focus();
    };
  }, []);

  return (
    <div className={styles.scrim} {...useOverlayDismiss(() => onClose?.())}>
      <div ref={sheet} role="dialog" aria-label={title} tabIndex={-1} className={classNames(styles.sheet, className)}>
        {children}
      </div>
    </div>
  );
}
