import type { ComponentProps } from "react";
import { ConfirmDialog } from "../../kit/confirm-dialog";

type DeleteConfirmDialogProps = Omit<
  ComponentProps<typeof ConfirmDialog>,
  "danger" | "focusConfirm" | "closesOn" | "busy"
>;

/** Asks before something is deleted. Enter confirms, Escape does nothing. It stays open until the caller closes it. */
export function DeleteConfirmDialog(props: DeleteConfirmDialogProps) {
  return <ConfirmDialog {...props} danger focusConfirm closesOn="press-beside" />;
}
