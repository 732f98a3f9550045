import { useRef } from "react";
import { Button } from "./button";
import { Dialog, type DialogProps, DialogText } from "./dialog";

interface ConfirmDialogProps {
  open: boolean;
  /** Names the thing. */
  title: string;
  /** What is lost, what stays. Line breaks are kept. */
  description: string;
  /** Repeats the verb of the title. */
  confirmLabel: string;
  cancelLabel: string;
  onConfirm: () => void;
  /** The cancel button, Escape, or a press beside the dialog. */
  onCancel: () => void;
  /** Confirming destroys something. */
  danger?: boolean;
  /** The confirming button takes the focus, so that Enter confirms. */
  focusConfirm?: boolean;
  closesOn?: DialogProps["closesOn"];
  busy?: boolean;
}

/** A question with two answers. It stays open until the caller closes it. */
export function ConfirmDialog({
  open,
  title,
  description,
  confirmLabel,
  cancelLabel,
  onConfirm,
  onCancel,
  danger,
  focusConfirm,
  closesOn,
  busy,
}: ConfirmDialogProps) {
  const confirm = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      closesOn={closesOn}
      title={title}
      role="alertdialog"
      initialFocus={focusConfirm ? confirm : undefined}
      footer={
        <>
          <Button onClick={onCancel}>{cancelLabel}</Button>
          <Button ref={confirm} primary danger={danger} busy={busy} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <DialogText>{description}</DialogText>
    </Dialog>
  );
}
