/*
 * Cleans the tab's content as HTML and shows it read-only, with a skeleton in its place while the
 * file is on its way. The button above passes the store and the file's path to the conversion, and
 * is busy until that settles.
 */
import { useMemo, useState } from "react";
import { Button } from "../kit/button";
import { useI18n } from "../locales/use-i18n";
import { MarkdownBlock } from "../markdown/markdown-block";
import { sanitizeHtml } from "../markdown/render-markdown";
import { PageSkeleton } from "../shell/page-skeleton";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import { convertToMarkdown } from "./convert-to-markdown";
import styles from "./file-editor.module.css";

/** A Word document to read, and the way to a copy that can be edited. */
export function DocxPreview({ file }: { file: FileTab }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isConverting, setIsConverting] = useState(false);
  // Kept by content, so that the renders for the busy state don't clean a long document again.
  const html = useMemo(() => sanitizeHtml(file.content), [file.content]);

  const convert = async () => {
    // A click during a running conversion starts no second one.
    if (isConverting) return;
    setIsConverting(true);
    await convertToMarkdown(useAppStore, file.path);
    setIsConverting(false);
  };

  return (
    <>
      <div className={styles.documentBar} role="toolbar" aria-label={file.name}>
        <span>{file.name}</span>
        <Button small icon="markdown" busy={isConverting} onClick={convert}>
          {t("fileEditor.convertToMd")}
        </Button>
      </div>
      <div className={styles.document}>{file.isOnItsWay ? <PageSkeleton /> : <MarkdownBlock html={html} />}</div>
    </>
  );
}
