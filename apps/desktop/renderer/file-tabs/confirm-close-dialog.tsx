/*
 * Asks whether unsaved text is to be saved or dropped, or whether its tabs stay open, for a
 * request that the store holds. A single file goes before a group, and both use the same dialog
 * with other callbacks. The answers go back to the store, and the author is told which files could
 * not be saved.
 */
import { useRef, useState } from "react";
import { Button } from "../kit/button";
import { Dialog, DialogText } from "../kit/dialog";
import { useI18n } from "../locales/use-i18n";
import { fileNames } from "../shell/save-failure";
import { isUnsaved } from "../store/file-tabs/file-tab";
import { baseName } from "../store/project/project-paths";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";

/** Asks what becomes of unsaved text when one tab or several are to close. */
export function CloseQuestion() {
  const path = useAppStore((state) => state.pendingCloseConfirm);
  const bulkClose = useAppStore((state) => state.pendingBulkClose);
  // Finds nothing when no open tab has the pending path. The component then goes on to the request
  // for a group.
  const tab = useAppStore((state) => state.openFiles.find((each) => each.path === path));

  if (tab) {
    const { path, name } = tab;
    return (
      <ConfirmCloseDialog
        key={path}
        names={[name]}
        onCancel={() => useAppStore.getState().cancelCloseConfirm()}
        onDrop={() => useAppStore.getState().closeFile(path)}
        onSave={async () => {
          // The order matters: the tab closes only after its save has succeeded. Otherwise it
          // stays open with its text.
          if (await useAppStore.getState().saveFile(path)) useAppStore.getState().closeFile(path);
          else tellOfFailure([path]);
          // Read again after the wait, since the request may be gone by now or belong to another
          // tab, whose question must stay. After a failed save, this line is what takes the dialog
          // away.
          if (useAppStore.getState().pendingCloseConfirm === path) useAppStore.getState().cancelCloseConfirm();
        }}
      />
    );
  }
  if (!bulkClose) return null;
  return (
    <ConfirmCloseDialog
      names={bulkClose.dirtyPaths.map(baseName)}
      onCancel={() => useAppStore.getState().cancelBulkClose()}
      onDrop={() => useAppStore.getState().confirmBulkClose(false)}
      onSave={async () => {
        await useAppStore.getState().confirmBulkClose(true);
        // The request stays when something could not be saved.
        const { pendingBulkClose, openFiles, cancelBulkClose } = useAppStore.getState();
        // Compared by identity with the request that this dialog was drawn for. If another has
        // taken its place, cancelling here would take away a question that nobody has answered.
        if (pendingBulkClose !== bulkClose) return;
        // What is still open and unsaved is what could not be saved: if a and c were saved out of
        // a, b and c, only b is named.
        const unsaved = openFiles.filter((tab) => bulkClose.dirtyPaths.includes(tab.path) && isUnsaved(tab));
        tellOfFailure(unsaved.map((tab) => tab.path));
        cancelBulkClose();
      }}
    />
  );
}

const tellOfFailure = (paths: readonly string[]) =>
  tellAuthor(useAppStore, "error", "fileEditor.saveFailedToast", { names: fileNames(paths) });

interface ConfirmCloseDialogProps {
  /** Of the files that hold unsaved text. */
  names: readonly string[];
  onCancel: () => void;
  onDrop: () => void;
  onSave: () => Promise<void>;
}

function ConfirmCloseDialog({ names, onCancel, onDrop, onSave }: ConfirmCloseDialogProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isSaving, setIsSaving] = useState(false);
  const saveButton = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      open
      role="alertdialog"
      title={t("fileEditor.confirmCloseTitle")}
      closeLabel={t("fileEditor.close")}
      busy={isSaving}
      initialFocus={saveButton}
      onClose={onCancel}
      footer={
        <>
          <Button disabled={isSaving} onClick={onCancel}>
            {t("fileEditor.cancel")}
          </Button>
          <Button disabled={isSaving} onClick={onDrop}>
            {t("fileEditor.dontSave")}
          </Button>
          <Button
            ref={saveButton}
            primary
            busy={isSaving}
            onClick={async () => {
              // Until onSave settles, the two other buttons are disabled, so that the text cannot
              // be dropped while it is being saved.
              setIsSaving(true);
              await onSave();
              setIsSaving(false);
            }}
          >
            {t("fileEditor.save")}
          </Button>
        </>
      }
    >
      <DialogText>{t("fileEditor.confirmCloseDesc", { name: names.join(t("common.listSeparator")) })}</DialogText>
    </Dialog>
  );
}
