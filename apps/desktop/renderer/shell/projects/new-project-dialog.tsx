/*
 * Gathers a name, a folder and an optional cover in local state and passes them to
 * `createProject`. Once the project is open, the agent panel opens and the dialog closes. After a
 * failure the dialog stays with its entries, so the author can try again. Both pickers run through
 * `picked`, which shows a rejection as a toast.
 */
import { localFileAddress } from "@tessary/shared-contracts";
import { useRef, useState } from "react";
import { Button } from "../../kit/button";
import { Dialog } from "../../kit/dialog";
import { Field } from "../../kit/field";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { TextInput } from "../../kit/text-input";
import { useI18n } from "../../locales/use-i18n";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { onEnter } from "../keys";
import { saveFailure, showSaveFailure } from "../save-failure";
import { createProject, creationFailure, operationFailure } from "./create-project";
import styles from "./new-project-dialog.module.css";

/** Names a new project, says where it lies, and makes it. */
export function NewProjectDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const nameField = useRef<HTMLInputElement>(null);
  // A ref keeps the same set through every render of this dialog, and a new dialog starts with an
  // empty one. `createProject` adds a folder once it has found no document there, so a second try
  // with the same folder skips that check and isn't refused for what the first try wrote.
  const madeFolders = useRef(new Set<string>());
  const [name, setName] = useState("");
  const [parentDir, setParentDir] = useState("");
  const [coverSrc, setCoverSrc] = useState<string>();
  const [creating, setCreating] = useState(false);
  // A name of nothing but spaces trims to "" and keeps the button disabled.
  const canCreate = name.trim() !== "" && !creating;

  async function create() {
    // Enter in the name field calls this directly, past the disabled button, so the condition has
    // to be checked here as well.
    if (!canCreate) return;
    setCreating(true);
    try {
      const opened = await createProject(useAppStore, { name: name.trim(), parentDir, coverSrc }, madeFolders.current);
      if (opened.opened) {
        useAppStore.getState().setAgentPanelOpen(true);
        onClose();
        return;
      }
      // The project has been made by now but did not open. Not every such result has something to
      // report, hence the test for undefined.
      const failure = saveFailure(useAppStore, opened);
      if (failure !== undefined) showSaveFailure(useAppStore, failure);
    } catch (error) {
      useToastStore.getState().showToast(creationFailure(useAppStore, error), "error");
    }
    // Reached only when the project did not open. After success `creating` stays set, so no second
    // run can start while the dialog is closing.
    setCreating(false);
  }

  return (
    <Dialog
      open
      onClose={onClose}
      title={t("projects.newProject")}
      closeLabel={t("fileEditor.close")}
      initialFocus={nameField}
      footer={
        <>
          <Button onClick={onClose}>{t("projects.cancel")}</Button>
          <Button primary busy={creating} disabled={!canCreate} onClick={create}>
            {creating ? t("auth.pleaseWait") : t("projects.create")}
          </Button>
        </>
      }
    >
      <Field label={t("projects.projectName")}>
        <TextInput
          ref={nameField}
          placeholder={t("projects.projectName")}
          value={name}
          onValueChange={setName}
          onKeyDown={onEnter(() => void create())}
        />
      </Field>
      <Field label={t("projects.location")}>
        <TextInput
          readOnly
          placeholder={t("projects.locationPlaceholder")}
          value={parentDir}
          action={<IconButton icon="folder_open" label={t("projects.locationPlaceholder")} onClick={pickLocation} />}
        />
      </Field>
      <div className={styles.cover}>
        <span className={styles.label}>
          {t("projects.coverImage")} <small>{t("projects.optional")}</small>
        </span>
        {coverSrc ? (
          <span className={styles.picture}>
            <img src={localFileAddress(coverSrc)} alt="" />
            <IconButton icon="close" label={t("common.remove")} onClick={() => setCoverSrc(undefined)} />
          </span>
        ) : (
          <button type="button" className={styles.empty} onClick={pickCover}>
            <Icon name="add_photo_alternate" />
            {t("projects.pickCover")}
          </button>
        )}
      </div>
    </Dialog>
  );

  async function pickLocation() {
    const folder = await picked(useAppStore.desktop.pickProjectDirectory());
    // Without an answer the folder chosen earlier stays.
    if (folder) setParentDir(folder);
  }

  async function pickCover() {
    const picture = await picked(useAppStore.desktop.pickCoverImage());
    if (picture) setCoverSrc(picture);
  }
}

/**
 * Gives undefined after a rejection, so the callers need one test for a failed picker and for one
 * that brought nothing.
 */
async function picked<Path>(asked: Promise<Path>): Promise<Path | undefined> {
  try {
    // The `await` matters: with the bare promise returned, a rejection would pass by this `catch`.
    return await asked;
  } catch (error) {
    useToastStore.getState().showToast(operationFailure(useAppStore, error), "error");
    return undefined;
  }
}
