import { GrowingMarkdown } from "../markdown/growing-markdown";
import styles from "./manuscript.module.css";

/** A chapter's text, as it will stand in the book. A growing one has a caret at its end. */
export function Manuscript({ text, isGrowing = false }: { text: string; isGrowing?: boolean }) {
  return <GrowingMarkdown text={text} isGrowing={isGrowing} className={styles.text} />;
}
