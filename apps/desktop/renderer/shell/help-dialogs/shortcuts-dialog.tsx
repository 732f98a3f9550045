/*
 * Shows a dialog that lists key combinations in sections, drawn from a fixed table of translation
 * keys and key names. Nothing here binds a key, so a shortcut that changes elsewhere has to be
 * changed in the table as well. The dialog is open for as long as it is mounted: its parent shows
 * it by rendering it and takes it away when `onClose` is called.
 */
import { Dialog } from "../../kit/dialog";
import { KeyHint } from "../../kit/key-hint";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { detectIsMac } from "../shortcuts/detect-is-mac";
import styles from "./shortcuts-dialog.module.css";

/** Each key is held with Ctrl, or with ⌘ on a Mac. */
const SECTIONS = [
  {
    title: "topbar.menuFile",
    rows: [
      ["topbar.newProject", "N"],
      ["topbar.openProject", "O"],
      ["topbar.save", "S"],
    ],
  },
  {
    title: "topbar.menuEdit",
    rows: [
      ["topbar.undo", "Z"],
      ["topbar.redo", "Shift+Z"],
      ["shortcuts.find", "F"],
      ["shortcuts.replace", "H"],
    ],
  },
  {
    title: "topbar.menuView",
    rows: [
      ["topbar.toggleProjectTree", "B"],
      ["topbar.toggleBottomPanel", "J"],
      ["workspace.toggleWorkbench", "Shift+A"],
      ["shortcuts.commandPalette", "Shift+P"],
      ["shortcuts.quickOpen", "P"],
    ],
  },
  {
    title: "shortcuts.tabs",
    rows: [
      ["fileEditor.close", "W"],
      ["fileEditor.reopenClosed", "Shift+T"],
      ["shortcuts.nextTab", "Tab"],
      ["shortcuts.prevTab", "Shift+Tab"],
    ],
  },
] as const;

export function ShortcutsDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isMac = detectIsMac();
  // Writes the whole combination as one text: "Shift+Z" becomes "⌘⇧Z" on a Mac and "Ctrl+Shift+Z"
  // elsewhere, while "S" becomes "⌘S" or "Ctrl+S". The table must therefore leave out Ctrl and
  // spell the other modifier exactly "Shift+".
  const textOf = (key: string) => (isMac ? `⌘${key.replace("Shift+", "⇧")}` : `Ctrl+${key}`);
  return (
    <Dialog
      open
      onClose={onClose}
      title={t("topbar.shortcuts")}
      closeLabel={t("fileEditor.close")}
      className={styles.dialog}
    >
      {SECTIONS.map(({ title, rows }) => (
        <section key={title}>
          <h3>{t(title)}</h3>
          <dl>
            {rows.map(([label, key]) => (
              <div key={label}>
                <dt>{t(label)}</dt>
                <dd>
                  <KeyHint keys={[textOf(key)]} />
                </dd>
              </div>
            ))}
          </dl>
        </section>
      ))}
    </Dialog>
  );
}
