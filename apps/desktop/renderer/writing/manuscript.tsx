import { useMemo } from "react";
import { MarkdownBlock } from "../markdown/markdown-block";
import { renderMarkdown } from "../markdown/render-markdown";
import styles from "./manuscript.module.css";

/** A chapter's text, as it will stand in the book. A growing one has a caret at its end. */
export function Manuscript({ text, isGrowing = false }: { text: string; isGrowing?: boolean }) {
  const html = useMemo(() => renderMarkdown(text), [text]);
  return <MarkdownBlock html={html} isGrowing={isGrowing} className={styles.text} />;
}
