import { type KeyboardEvent, useEffect, useState } from "react";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { TextInput } from "../../kit/text-input";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { saveVersion } from "../../store/project/save-version";
import { useAppStore } from "../../store/use-app-store";
import { isComposing } from "../keys";
import { followChangeCount } from "./change-count";
import styles from "./status-bar.module.css";

/** Says how many files are in no version yet, and makes one with a note of the author's. */
export function VersionNote({ projectPath }: { projectPath: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [count, setCount] = useState(0);
  const [isOpen, setIsOpen] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const [note, setNote] = useState("");
  useEffect(() => followChangeCount(useAppStore.desktop, projectPath, setCount), [projectPath]);

  const message = note.trim();

  async function save() {
    if (!message || isSaving) return;
    setIsSaving(true);
    const isSaved = await saveVersion(useAppStore, message);
    setIsSaving(false);
    if (!isSaved) return;
    setNote("");
    setIsOpen(false);
    setCount(0);
  }

  function hearKey(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (event.key === "Enter") void save();
    if (event.key === "Escape") setIsOpen(false);
  }

  if (isOpen) {
    return (
      <span className={styles.note}>
        <TextInput
          autoFocus
          value={note}
          onValueChange={setNote}
          onKeyDown={hearKey}
          placeholder={t("timeline.nodeMessage")}
          aria-label={t("timeline.nodeMessage")}
        />
        <IconButton
          icon="check"
          label={t("statusBar.saveVersion")}
          placement="top"
          disabled={!message}
          busy={isSaving}
          onClick={save}
        />
        <IconButton icon="close" label={t("common.cancel")} placement="top" onClick={() => setIsOpen(false)} />
      </span>
    );
  }
  if (count === 0) return null;
  return (
    <Tooltip label={t("statusBar.saveVersion")} placement="top">
      <button type="button" onClick={() => setIsOpen(true)}>
        <Icon name="commit" />
        {t("statusBar.changes", { n: count })}
      </button>
    </Tooltip>
  );
}
