/*
 * Lists the saved presets and lets them be applied, saved under a name or deleted through requests
 * to the desktop. The replies go through `settle`, which updates the one error line they share and
 * tells the caller whether to go on. After a success the list is read again, and so is the
 * configuration when a preset was applied or the active one deleted. Saving under a name that is
 * taken needs a second click, and `isOverwriteArmed` remembers the first.
 */
import type { TaskPresetResult, TaskPresetSummary } from "@tessary/shared-contracts";
import { useCallback, useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Field } from "../../kit/field";
import { FormGrid } from "../../kit/form";
import { IconButton } from "../../kit/icon-button";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { DeleteConfirmDialog } from "../../shell/dialogs/delete-confirm-dialog";
import { useAppStore } from "../../store/use-app-store";
import { StateChip } from "../controls/state-chip";
import { applyTaskPreset, deleteTaskPreset, listTaskPresets, saveTaskPreset } from "./preset-requests";
import styles from "./task-models.module.css";

/**
 * The `Record` type makes the compiler ask for a message for each known error. `settle` still
 * falls back to the general message for a code that is not listed here.
 */
const PRESET_ERROR_KEYS: Record<Extract<TaskPresetResult, { ok: false }>["error"], string> = {
  "invalid-name": "settings.presetInvalidName",
  "not-found": "settings.presetNotFound",
  "no-slots": "settings.presetNoSlots",
  "operation-failed": "settings.presetFailed",
};

interface TaskPresetBarProps {
  /**
   * Undefined while the assignments match no named preset; the chip then shows the text for a
   * custom set.
   */
  activePreset: string | undefined;
  /** Presets are made from what is stored, and what the author has just chosen may still be on its way there. */
  untilSaved: () => Promise<unknown>;
  reloadConfig: () => Promise<void>;
  t: Lookup;
}

/** Whole sets of assignments, kept under a name. */
export function TaskPresetBar({ activePreset, untilSaved, reloadConfig, t }: TaskPresetBarProps) {
  const { desktop } = useAppStore;
  const [presets, setPresets] = useState<readonly TaskPresetSummary[]>([]);
  const [name, setName] = useState("");
  // Set by the first click on a taken name. Typing clears it, so a confirmation holds only for the
  // name it was asked about.
  const [isOverwriteArmed, setOverwriteArmed] = useState(false);
  const [error, setError] = useState("");
  // The preset whose deletion waits for confirmation; null keeps the dialog closed.
  const [pickedForDeletion, setPickedForDeletion] = useState<string | null>(null);

  // No answer counts as an empty list. The empty dependency list keeps the function the same
  // between renders, so the effect below loads the list once on mounting and not after each
  // render.
  const refresh = useCallback(async () => setPresets((await listTaskPresets(useAppStore.desktop)) ?? []), []);
  useEffect(() => void refresh(), [refresh]);

  /** Answers whether it was done. Without a reply nothing is said. */
  function settle(reply: TaskPresetResult | null): boolean {
    // The error line and the armed overwrite stay as they are, so another click on save tries
    // again without asking anew.
    if (!reply) return false;
    setError(reply.ok ? "" : t(PRESET_ERROR_KEYS[reply.error] ?? "settings.presetFailed"));
    if (reply.ok) setOverwriteArmed(false);
    return reply.ok;
  }

  async function apply(picked: string) {
    // The placeholder entry has the empty value. The select is held at that value too, so it works
    // like a menu: it returns to the placeholder after each pick.
    if (!picked) return;
    await untilSaved();
    // Both are read again only after a success: the configuration for the new assignments, the
    // list for its entries. A refused preset leaves the page as it was, with the error shown.
    if (settle(await applyTaskPreset(desktop, picked))) await Promise.all([reloadConfig(), refresh()]);
  }

  const trimmed = name.trim();
  async function save() {
    // Case does not count: with "Draft" in the list, " draft " is taken as well, since the name is
    // trimmed first.
    const isTaken = presets.some((preset) => preset.name.toLowerCase() === trimmed.toLowerCase());
    // The first click on a taken name ends here, before any request is sent. The second finds the
    // flag set and goes on to overwrite.
    if (isTaken && !isOverwriteArmed) {
      setOverwriteArmed(true);
      return;
    }
    await untilSaved();
    // The reply is kept because `settle` answers false both for a refusal and for no reply. Only a
    // refusal disarms the overwrite below, so the next try has to be confirmed again.
    const reply = await saveTaskPreset(desktop, trimmed);
    if (settle(reply)) {
      setName("");
      await refresh();
    } else if (reply) setOverwriteArmed(false);
  }

  async function remove(picked: string) {
    // Closes the dialog before the request goes out; a refusal then shows in the error line of the
    // bar.
    setPickedForDeletion(null);
    if (!settle(await deleteTaskPreset(desktop, picked))) return;
    // For a preset that is not active the first entry is just `false`, which `Promise.all` accepts
    // as already done, so only the list is read again.
    await Promise.all([picked === activePreset && reloadConfig(), refresh()]);
  }

  return (
    <div className={styles.presets}>
      <p>
        <StateChip tone="neutral">
          {t("settings.presetCurrent")} {activePreset ?? t("settings.presetCustom")}
        </StateChip>
      </p>
      <FormGrid>
        <Field label={t("settings.presetApplyLabel")}>
          <Select
            value=""
            onValueChange={(picked) => void apply(picked)}
            options={[
              { value: "", label: t(presets.length > 0 ? "settings.presetApplyPick" : "settings.presetEmpty") },
              ...presets.map((preset) => ({ value: preset.name, label: `${preset.name}（${preset.slotCount}）` })),
            ]}
          />
        </Field>
        <Field label={t("settings.presetSaveAs")}>
          <div className={styles.presetName}>
            <TextInput
              value={name}
              onValueChange={(typed) => {
                setName(typed);
                setOverwriteArmed(false);
              }}
              placeholder={t("settings.presetNamePlaceholder")}
              spellCheck={false}
            />
            <Button disabled={!trimmed} onClick={() => void save()}>
              {t(isOverwriteArmed ? "settings.presetOverwriteConfirm" : "settings.presetSaveAction")}
            </Button>
          </div>
        </Field>
      </FormGrid>
      {presets.length > 0 && (
        <ul>
          {presets.map((preset) => (
            <li key={preset.name}>
              {preset.name === activePreset && "● "}
              {preset.name}
              <IconButton
                icon="close"
                label={t("common.labelled", { label: t("settings.presetDeleteLabel"), text: preset.name })}
                onClick={() => setPickedForDeletion(preset.name)}
              />
            </li>
          ))}
        </ul>
      )}
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      {pickedForDeletion !== null && (
        <DeleteConfirmDialog
          open
          title={t("settings.presetDeleteConfirmTitle", { name: pickedForDeletion })}
          description={t("settings.presetDeleteConfirmDesc")}
          confirmLabel={t("settings.presetDeleteConfirmAction")}
          cancelLabel={t("settings.presetCancel")}
          onConfirm={() => void remove(pickedForDeletion)}
          onCancel={() => setPickedForDeletion(null)}
        />
      )}
    </div>
  );
}
