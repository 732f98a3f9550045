/*
 * Shows a warning above a tab whose file was changed or deleted elsewhere, and lets the author
 * settle it. The main button reloads a changed file or saves a deleted one again; the other keeps
 * the tab's version. It renders nothing without an `externalState`.
 */
import { useState } from "react";
import { Button } from "../kit/button";
import { Notice } from "../kit/notice";
import { useI18n } from "../locales/use-i18n";
import { conflictTitle, type FileTab } from "../store/file-tabs/file-tab";
import { useToastStore } from "../store/toasts";
import { useAppStore } from "../store/use-app-store";
import styles from "./file-editor.module.css";

/** Somebody else changed or deleted the file while the author had something else in the tab. The text below stays theirs. */
export function FileConflictBanner({ file }: { file: FileTab }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isBusy, setIsBusy] = useState(false);
  const { path, name, externalState } = file;
  // Stands after the hooks, which have to run in the same order on each render.
  if (!externalState) return null;
  const isDeleted = externalState === "deleted";
  const description = file.isOthersTextByAgent ? "fileEditor.agentChangedDesc" : "fileEditor.externalChangedDesc";
  const { reloadFile, saveFile, keepLocalVersion } = useAppStore.getState();

  const saveAnyway = async () => {
    // The local version is declared the kept one only once the save has succeeded; a refused save
    // leaves the conflict as it is.
    if (await saveFile(path)) {
      keepLocalVersion(path);
      return;
    }
    // A save also counts as refused when the author has typed on meanwhile.
    const isOpen = useAppStore.getState().openFiles.some((tab) => tab.id === file.id && tab.externalState);
    // The state is read afresh after the wait: if the tab was closed or its conflict settled
    // meanwhile, no error is shown.
    if (isOpen) useToastStore.getState().showToast(t("fileEditor.saveFailedToast", { names: name }), "error");
  };
  const decide = async () => {
    // Keeps the main button busy until the save or reload has finished.
    setIsBusy(true);
    await (isDeleted ? saveAnyway() : reloadFile(path));
    setIsBusy(false);
  };

  return (
    <Notice
      tone="warning"
      icon={isDeleted ? "delete_forever" : "sync_problem"}
      role="alert"
      className={styles.banner}
      actions={
        <>
          <Button small primary busy={isBusy} onClick={decide}>
            {t(isDeleted ? "fileEditor.saveAnyway" : "fileEditor.reloadFromDisk")}
          </Button>
          <Button small onClick={() => keepLocalVersion(path)}>
            {t("fileEditor.keepMine")}
          </Button>
        </>
      }
    >
      <strong>{t(conflictTitle(file))}</strong>
      <span>{t(isDeleted ? "fileEditor.externalDeletedDesc" : description)}</span>
    </Notice>
  );
}
