/*
 * Shows a file's text without a way to change it, under a notice that says so. The text is cut
 * into blocks of lines, each drawn as its own pre element that passes its number of lines to the
 * stylesheet. The cut is made again only when the content changes.
 */
import { type CSSProperties, useMemo } from "react";
import { Notice } from "../kit/notice";
import { useI18n } from "../locales/use-i18n";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import styles from "./file-editor.module.css";

/** Lines drawn together. The browser lays out only the pieces in view, so a project's whole document opens at once. */
const LINES_IN_PIECE = 100;

export function ReadOnlyPreview({ file }: { file: FileTab }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const pieces = useMemo(() => cutIntoPieces(file.content), [file.content]);
  return (
    <>
      <Notice icon="visibility" className={styles.banner}>
        {t("fileEditor.readOnly")}
      </Notice>
      {pieces.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolls by keyboard
        <section className={styles.readOnly} aria-label={file.name} tabIndex={0}>
          {pieces.map(({ start, text, lines }) => (
            <pre key={start} style={{ "--lines": lines } as CSSProperties}>
              {text}
            </pre>
          ))}
        </section>
      )}
    </>
  );
}

function cutIntoPieces(content: string): { start: number; text: string; lines: number }[] {
  // Splitting an empty string would give one empty line, and so an empty section under the notice.
  const lines = content === "" ? [] : content.split("\n");
  const pieces = [];
  for (let start = 0; start < lines.length; start += LINES_IN_PIECE) {
    const piece = lines.slice(start, start + LINES_IN_PIECE);
    // A text of 250 lines gives pieces that start at 0, 100 and 200, the last with 50 lines.
    pieces.push({ start, text: `${piece.join("\n")}\n`, lines: piece.length });
  }
  return pieces;
}
