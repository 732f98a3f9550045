import { Dialog as BaseDialog } from "@base-ui/react/dialog";
import { type CSSProperties, type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { classNames } from "./class-names";
import styles from "./dialog.module.css";
import { IconButton } from "./icon-button";
import { useLayer } from "./layers";

export interface DialogProps {
  open: boolean;
  /** Escape, or a press beside the dialog. */
  onClose: () => void;
  /** When only one of the two may close it, or none. */
  closesOn?: "both" | "escape" | "press-beside" | "none";
  title: string;
  /** Brings a closing button beside the title. */
  closeLabel?: string;
  /** Work of the dialog is going on: until it ends, nothing closes it. */
  busy?: boolean;
  /** The buttons, the one that carries on last. */
  footer?: ReactNode;
  /** Only the sheet: the content brings its own head and spaces, and the title is its name. */
  bare?: boolean;
  /** It opens by itself while the author may be writing: the focus stays where it is, and the page goes on hearing keys. */
  unasked?: boolean;
  role?: "dialog" | "alertdialog";
  /** What takes the focus; otherwise the dialog itself. */
  initialFocus?: RefObject<HTMLElement | null> | (() => HTMLElement | null);
  className?: string;
  style?: CSSProperties;
  children?: ReactNode;
}

/**
 * Every dialog and question of the window is drawn by this one: so only the upper one hears Escape.
 * Nothing is drawn while it is closed.
 */
export function Dialog({
  open,
  onClose,
  closesOn = "both",
  title,
  closeLabel,
  busy,
  footer,
  bare,
  unasked = false,
  role = "dialog",
  initialFocus,
  className,
  style,
  children,
}: DialogProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const isForThis = useLayer(open);
  return (
    <BaseDialog.Root
      open={open}
      modal={!unasked}
      onOpenChange={(next, { reason, event, cancel, allowPropagation }) => {
        if (reason === "focus-out") return;
        // Who opens things by a double click presses beside the dialog that the first press has opened.
        const isStillOpening = reason === "outside-press" && event instanceof MouseEvent && event.detail === 2;
        const asked = reason === "escape-key" ? "escape" : reason === "outside-press" ? "press-beside" : undefined;
        if (asked && !isForThis(event)) {
          // Something above the dialog waits for it, perhaps further out than the dialog listens.
          cancel();
          allowPropagation();
        } else if (!next && !busy && !isStillOpening && (!asked || closesOn === "both" || closesOn === asked)) {
          onClose();
        }
      }}
    >
      <BaseDialog.Portal>
        <BaseDialog.Backdrop className={styles.dimmed} forceRender />
        <BaseDialog.Viewport className={styles.scrim}>
          <BaseDialog.Popup
            ref={sheet}
            role={role}
            aria-label={bare ? title : undefined}
            initialFocus={false}
            className={classNames(bare ? styles.bare : styles.dialog, className)}
            style={style}
          >
            {!unasked && <TakesKeyboard for={initialFocus} within={sheet} />}
            {!bare && <BaseDialog.Title>{title}</BaseDialog.Title>}
            {closeLabel && (
              <IconButton className={styles.close} icon="close" label={closeLabel} disabled={busy} onClick={onClose} />
            )}
            {children}
            {footer && <footer>{footer}</footer>}
          </BaseDialog.Popup>
        </BaseDialog.Viewport>
      </BaseDialog.Portal>
    </BaseDialog.Root>
  );
}

/** Before the key or press that opens the dialog is over: the next key would reach the text behind. */
function TakesKeyboard({ for: target, within: sheet }: TakesKeyboardProps) {
  const latest = useRef(target);
  useLayoutEffect(() => {
    // Once the dialog has noted who had the focus before.
    queueMicrotask(() => {
      const { current: wanted } = latest;
      (typeof wanted === "function" ? wanted() : wanted?.current)?.focus();
      // A disabled control takes no focus.
      if (!sheet.current?.contains(document.activeElement)) sheet.current?.focus();
    });
  }, [sheet]);
  return null;
}

interface TakesKeyboardProps {
  for: DialogProps["initialFocus"];
  within: RefObject<HTMLElement | null>;
}

/** The sentence of a dialog, also read out with its title. */
export function DialogText({ children }: { children: ReactNode }) {
  return <BaseDialog.Description className={styles.text}>{children}</BaseDialog.Description>;
}
