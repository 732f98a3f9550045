import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { Button } from "./button";
import { Icon, type IconName } from "./icon";
import styles from "./toast.module.css";

export type ToastLevel = "success" | "info" | "warning" | "error";

const ICONS: Record<ToastLevel, IconName> = {
  success: "check_circle",
  info: "info",
  warning: "warning",
  error: "error",
};

interface ToastProps {
  level?: ToastLevel;
  actionLabel?: string;
  onAction?: () => void;
  /** A press anywhere else on it. */
  onDismiss?: () => void;
  children: ReactNode;
}

/** A short message that has no place of its own. */
export function Toast({ level = "info", actionLabel, onAction, onDismiss, children }: ToastProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it goes by itself; the press is a shortcut for the pointer
    // biome-ignore lint/a11y/useKeyWithClickEvents: see above
    <div className={styles.toast} data-level={level} onClick={onDismiss}>
      <Icon name={ICONS[level]} />
      <span className={styles.text}>{children}</span>
      {actionLabel && (
        <Button
          quiet
          small
          onClick={(event) => {
            event.stopPropagation();
            onAction?.();
          }}
        >
          {actionLabel}
        </Button>
      )}
    </div>
  );
}

/** Where toasts stand: centred at the foot of the window, the oldest at the top. Presses between them reach the page. */
export function ToastStack({ children }: { children: ReactNode }) {
  return createPortal(
    <div className={styles.toasts} role="status" aria-live="polite">
      {children}
    </div>,
    document.body,
  );
}
