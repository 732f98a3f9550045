/*
 * Asks before the mechanical fixes are written, listing for each ticked chapter how many patches
 * and deletions it will get. Whether it is open is a flag in the store, which the apply button of
 * `LintFixes` sets and which cancelling clears. The list is for reading: confirming starts the
 * store's run without handing it over, so the ticks in the store and `selected` must tell of the
 * same chapters.
 */
import { useRef } from "react";
import { Button } from "../../kit/button";
import { Dialog, DialogText } from "../../kit/dialog";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import styles from "./lint-panel.module.css";
import type { ChapterPatches } from "./lint-view";

interface ConfirmFixesProps {
  selected: readonly ChapterPatches[];
  chapterName: (chapterId: string) => string;
  t: Lookup;
}

/** Names the chapters whose text is about to change. */
export function ConfirmFixes({ selected, chapterName, t }: ConfirmFixesProps) {
  const isOpen = useAppStore((state) => state.lintConfirmOpen);
  const { setLintConfirmOpen, runLintApplyFix } = useAppStore.getState();
  // Focus starts on the cancel button, so that an Enter pressed too soon does not change the
  // manuscript.
  const cancel = useRef<HTMLButtonElement>(null);
  const close = () => setLintConfirmOpen(false);
  return (
    <Dialog
      open={isOpen}
      onClose={close}
      title={t("lint.confirmTitle")}
      initialFocus={cancel}
      footer={
        <>
          <Button ref={cancel} onClick={close}>
            {t("lint.cancel")}
          </Button>
          <Button primary onClick={runLintApplyFix}>
            {t("lint.confirm")}
          </Button>
        </>
      }
    >
      <DialogText>{t("lint.confirmBody")}</DialogText>
      <ul>
        {selected.map(({ chapterId, patches, deletions }) => (
          <li key={chapterId}>
            {t("lint.confirmChapter", { chapter: chapterName(chapterId), n: patches.length })}
            {deletions > 0 && <span className={styles.deletion}>{t("lint.confirmDeletions", { n: deletions })}</span>}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
