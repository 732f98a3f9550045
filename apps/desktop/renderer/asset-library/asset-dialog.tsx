/*
 * Shows one picture with its name, group and description for editing, and offers to save, to
 * delete or to show it in its folder. What is typed stays in local state until `save` hands it to
 * the library. Saving and deleting both answer with a boolean, and the dialog closes only on true,
 * so that a failure leaves it open with the author's text.
 */
import { useState } from "react";
import { type StoreApi, useStore } from "zustand";
import { Button } from "../kit/button";
import { Dialog } from "../kit/dialog";
import { Field } from "../kit/field";
import { IconButton } from "../kit/icon-button";
import { TextArea } from "../kit/text-area";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { useAppStore } from "../store/use-app-store";
import { assetAddress } from "./asset-address";
import styles from "./asset-dialog.module.css";
import type { AssetLibrary } from "./asset-library";
import type { Asset } from "./asset-list";

interface AssetDialogProps {
  asset: Asset;
  library: StoreApi<AssetLibrary>;
  /**
   * Suggestions for the group field. The datalist only proposes them: another name can be typed,
   * which makes a new group.
   */
  groups: readonly string[];
  t: Lookup;
  onClose: () => void;
}

/** One picture of the library, with what the author notes about it. */
export function AssetDialog({ asset, library, groups, t, onClose }: AssetDialogProps) {
  // Subscribes to the whole library, so a change told while the dialog is open gives the picture a
  // new address and it is fetched again.
  const { save, remove, changedAt, readAt } = useStore(library);
  // The asset only supplies the first values of the three fields. A later reading of the library
  // does not overwrite what the author is typing.
  const [assetName, setName] = useState(asset.assetName);
  const [assetGroup, setGroup] = useState(asset.assetGroup);
  // A picture without a description starts with empty text, as the text area is controlled; saving
  // then sends "" and not undefined.
  const [summary, setSummary] = useState(asset.summary ?? "");

  async function askAndRemove() {
    const isSure = await requestConfirm({
      title: t("assets.deleteTitle"),
      message: t("assets.deleteConfirm"),
      confirmLabel: t("common.delete"),
      variant: "danger",
    });
    // `remove` runs only after a yes. It answers false when the file could not be deleted, and the
    // dialog stays.
    if (isSure && (await remove(asset))) onClose();
  }

  return (
    <Dialog open bare closesOn="press-beside" title={asset.assetName || asset.relativePath} onClose={onClose}>
      <div className={styles.asset}>
        <div className={styles.picture}>
          <img src={assetAddress(asset, { changedAt, readAt })} alt={assetName} />
        </div>
        <div className={styles.fields}>
          <IconButton className={styles.close} icon="close" label={t("fileEditor.close")} onClick={onClose} />
          <Field label={t("assets.name")}>
            <TextInput value={assetName} onValueChange={setName} />
          </Field>
          <Field label={t("assets.group")}>
            <TextInput
              value={assetGroup}
              onValueChange={setGroup}
              placeholder={t("assets.groupPlaceholder")}
              list="asset-groups"
            />
          </Field>
          <datalist id="asset-groups">
            {groups.map((group) => (
              <option key={group} value={group} />
            ))}
          </datalist>
          <Field label={t("assets.description")}>
            <TextArea
              rows={3}
              value={summary}
              onValueChange={setSummary}
              placeholder={t("assets.descriptionPlaceholder")}
            />
          </Field>
          <code>{asset.relativePath}</code>
          <footer>
            <Button
              primary
              icon="check"
              onClick={async () => {
                // Sends all three fields, changed or not. An empty name is allowed.
                if (await save(asset, { assetName, assetGroup, summary })) onClose();
              }}
            >
              {t("assets.save")}
            </Button>
            <Button icon="folder_open" onClick={() => useAppStore.desktop.showItemInFolder(asset.absolutePath)}>
              {t("assets.showInFolder")}
            </Button>
            <Button danger icon="delete" onClick={() => void askAndRemove()}>
              {t("assets.delete")}
            </Button>
          </footer>
        </div>
      </div>
    </Dialog>
  );
}
