/*
 * Lets the author pick a format and runs the export from the button to the finished file. The
 * chapters are collected from the store and the disk, checked for text, built into blobs, and then
 * either downloaded or printed part by part. Failures end in a toast and a result of false, which
 * leaves the dialog open for another try.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { Button } from "../../kit/button";
import { Dialog } from "../../kit/dialog";
import { errorText } from "../../locales/error-text";
import { translate } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { requestConfirm } from "../dialogs/request-confirm";
import { buildManuscript } from "./build-manuscript";
import { collectChapters } from "./collect-chapters";
import { downloadBlob, exportFilename } from "./download";
import styles from "./export-dialog.module.css";
import { EXPORT_FORMATS, type ExportFormat } from "./export-formats";
import { printText } from "./print";

/** Makes one file, or a printout, of all chapters. An export under way goes on when the dialog is closed. */
export function ExportDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [format, setFormat] = useState<ExportFormat>("md");
  const [isBusy, setBusy] = useState(false);
  // A ref and not state: a run that began earlier must see the present value after its awaits, not
  // the one of its own render.
  const isShown = useRef(false);
  useEffect(() => {
    // Set here and not only as the initial value, because React's strict mode runs the cleanup
    // once and then the effect again.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  async function run() {
    setBusy(true);
    const isDone = await exportManuscript(format);
    setBusy(false);
    // Closed during the export, the dialog must not call onClose a second time, which could hit a
    // dialog opened since.
    if (isDone && isShown.current) onClose();
  }

  return (
    <Dialog
      open
      onClose={onClose}
      title={t("export.title")}
      footer={
        <>
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          <Button primary busy={isBusy} onClick={run}>
            {t(isBusy ? "export.exporting" : "export.download")}
          </Button>
        </>
      }
    >
      <fieldset className={styles.formats} aria-label={t("export.title")}>
        {EXPORT_FORMATS.map((choice) => (
          <label key={choice}>
            <input type="radio" name="format" checked={format === choice} onChange={() => setFormat(choice)} />
            {choice.toUpperCase()}
          </label>
        ))}
      </fieldset>
    </Dialog>
  );
}

/** False when there is nothing to export or it failed; the author has been told. */
async function exportManuscript(format: ExportFormat): Promise<boolean> {
  // Read once before the first await, so the messages and the file name keep the language and
  // project with which the export began.
  const { resolvedLocale: locale, currentProject } = useAppStore.getState();
  const tell = (message: string) => useToastStore.getState().showToast(message, "error");
  try {
    const chapters = await collectChapters(useAppStore.getState, useAppStore.desktop);
    // Also true for an empty list, so a project without chapters gets the same message.
    if (chapters.every(({ body }) => body.trim() === "")) {
      tell(translate(locale, "export.empty"));
      return false;
    }
    const filename = exportFilename(currentProject?.name, format);
    // A PDF comes as a list of blobs, one for each printout; the other formats come as a single
    // blob.
    if (format === "pdf") await print(filename, await buildManuscript(format, chapters), locale);
    else downloadBlob(await buildManuscript(format, chapters), filename);
    return true;
  } catch (error) {
    const reason = errorText(errorMessage(error), (key, values) => translate(locale, key, values));
    tell(`${translate(locale, "export.failed")} — ${reason}`);
    return false;
  }
}

async function print(filename: string, parts: readonly Blob[], locale: string): Promise<void> {
  for (const [at, content] of parts.entries()) {
    const part = at + 1;
    const title = translate(locale, "export.title");
    const message = translate(locale, "export.nextPart", { part, total: parts.length });
    const confirmLabel = translate(locale, "export.printNext");
    // The first part prints unasked. Declining a later one ends the printing without an error, so
    // the export still counts as done.
    if (at > 0 && !(await requestConfirm({ title, message, confirmLabel }))) return;
    // With three parts, "Fog.pdf" is proposed as "Fog-1.pdf", "Fog-2.pdf" and "Fog-3.pdf"; a
    // single part keeps its name.
    printText(parts.length === 1 ? filename : filename.replace(/\.pdf$/, `-${part}.pdf`), await content.text());
  }
}
