/*
 * Shows the result of the last check for updates and, if there is a new version, the buttons that
 * lead to it. The store holds the result, whether the dialog is open and how far a download has
 * come; the wording comes from `updateTexts`. An available version gets buttons that change with
 * the download phase, while any other result gets a single button that closes the dialog.
 */
import { Button } from "../../kit/button";
import { Dialog, DialogText } from "../../kit/dialog";
import { Notice } from "../../kit/notice";
import { Progress } from "../../kit/progress";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./update-available-dialog.module.css";
import { updateTexts } from "./update-texts";

/** How a check for updates ended, and the way to a new version. It also opens by itself. */
export function UpdateAvailableDialog() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isOpen = useAppStore((state) => state.updateDialogOpen);
  const result = useAppStore((state) => state.updateLastResult);
  const close = useAppStore((state) => state.dismissUpdateDialog);
  // This has to stay below the store hooks, because React needs the same hooks in the same order
  // on each render.
  if (!isOpen || !result) return null;
  const { title, text } = updateTexts(result, t);
  // TypeScript narrows `result` through this constant, which is what lets the footer and the notes
  // read fields that belong to an available version.
  const isAvailable = result.status === "available";
  return (
    <Dialog
      open
      unasked
      onClose={close}
      closesOn="press-beside"
      title={title}
      closeLabel={t("fileEditor.close")}
      footer={
        isAvailable ? (
          <UpdateActions manual={result.manual} downloadUrl={result.downloadUrl} onClose={close} t={t} />
        ) : (
          <Button primary onClick={close}>
            {t("update.ok")}
          </Button>
        )
      }
    >
      {isAvailable && result.isMajor && <Notice tone="work">{t("update.majorHint")}</Notice>}
      <DialogText>{text}</DialogText>
      {isAvailable && result.releaseNotes && <pre className={styles.notes}>{result.releaseNotes}</pre>}
    </Dialog>
  );
}

interface UpdateActionsProps {
  /** The author fetches the new version, because this one cannot replace itself. */
  manual?: boolean;
  /**
   * Without an address the manual case offers nothing but the button for later.
   */
  downloadUrl: string | undefined;
  onClose: () => void;
  t: Lookup;
}

/**
 * The manual case is tested first, so the download phase has no say in it. After that the phase
 * decides: a bar while downloading, a restart once downloaded, and the download button in any
 * other phase.
 */
function UpdateActions({ manual, downloadUrl, onClose, t }: UpdateActionsProps) {
  const phase = useAppStore((state) => state.updatePhase);
  const percent = useAppStore((state) => state.downloadPercent);
  const { downloadUpdate, installUpdate } = useAppStore.getState();
  const later = <Button onClick={onClose}>{t("update.later")}</Button>;

  if (manual) {
    const open = (address: string) => {
      useAppStore.desktop.openExternal(address);
      onClose();
    };
    return (
      <>
        {later}
        {downloadUrl && (
          <Button primary onClick={() => open(downloadUrl)}>
            {t("update.download")}
          </Button>
        )}
      </>
    );
  }
  if (phase === "downloading") {
    // The percentage runs to 100 but the bar is given a fraction: 40 is written as 40 in the label
    // and drawn as 0.4.
    const label = t("update.downloadProgress", { percent });
    return (
      <span className={styles.progress}>
        <Progress value={percent / 100} aria-label={label} />
        {label}
      </span>
    );
  }
  if (phase === "downloaded") {
    return (
      <>
        <Button onClick={onClose}>{t("update.installLater")}</Button>
        <Button primary onClick={() => void installUpdate()}>
          {t("update.restartInstall")}
        </Button>
      </>
    );
  }
  return (
    <>
      {later}
      <Button primary onClick={() => void downloadUpdate()}>
        {t("update.download")}
      </Button>
    </>
  );
}
