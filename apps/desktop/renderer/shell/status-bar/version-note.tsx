/*
 * Shows a button with the number of changed files and puts a one-line form in its place once it is
 * pressed. Focus reaching the button records where the keyboard came from; saving and cancelling
 * both end in `close`, which sends it back there. Cancelling keeps the typed note for the next
 * opening, while a successful save empties it.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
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
  const form = useRef<HTMLSpanElement>(null);
  const focusedBefore = useRef<Element>(null);
  // What `followChangeCount` returns becomes the effect's cleanup, run when the path changes or
  // the note unmounts.
  useEffect(() => followChangeCount(useAppStore.desktop, projectPath, setCount), [projectPath]);

  const message = note.trim();

  async function save() {
    // Enter gets here without passing the disabled or busy button, so a blank note and a second
    // save are stopped here as well.
    if (!message || isSaving) return;
    setIsSaving(true);
    const isSaved = await saveVersion(useAppStore, message);
    setIsSaving(false);
    // A failed save leaves the form open with its text, ready for another try.
    if (!isSaved) return;
    setNote("");
    close();
    // Hides the button at once, without waiting for the next count.
    setCount(0);
  }

  /** The keyboard goes back to where the author was, unless it has gone elsewhere meanwhile. */
  function close() {
    const { activeElement, body } = document;
    setIsOpen(false);
    // The closing has not rendered yet, so `form` still holds its elements here. Focus on the body
    // means that nobody has it.
    if (activeElement !== body && !form.current?.contains(activeElement)) return;
    const before = focusedBefore.current;
    // The former element may have left the page since; focusing a detached one does nothing.
    const target = before?.isConnected ? before : document.getElementById("main-content");
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  }

  function hearKey(event: KeyboardEvent) {
    // While an input method is composing, Enter picks a candidate and Escape drops it; neither is
    // meant for the form.
    if (isComposing(event)) return;
    if (event.key === "Enter") void save();
    if (event.key === "Escape") close();
  }

  if (isOpen) {
    return (
      <span ref={form} className={styles.note}>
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
        <IconButton icon="close" label={t("common.cancel")} placement="top" onClick={close} />
      </span>
    );
  }
  if (count === 0) return null;
  return (
    <Tooltip label={t("statusBar.saveVersion")} placement="top">
      <button
        type="button"
        onFocus={({ relatedTarget }) => {
          // Taken on focus because by the time of the click the button itself is the active
          // element.
          focusedBefore.current = relatedTarget;
        }}
        onClick={() => setIsOpen(true)}
      >
        <Icon name="commit" />
        {t("statusBar.changes", { n: count })}
      </button>
    </Tooltip>
  );
}
