/*
 * Lists the headings found in a text as buttons in a list that can be folded away. The headings
 * are derived from `content`, and a click hands the heading's line to the parent through `onJump`,
 * which does the moving. Only the folded state is kept here.
 */
import { type CSSProperties, memo, useId, useMemo, useState } from "react";
import { IconButton } from "../kit/icon-button";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./doc-outline.module.css";
import { extractHeadings } from "./extract-headings";

interface DocOutlineProps {
  content: string;
  /** Gets the heading's line in `content`, from 0. */
  onJump: (line: number) => void;
}

/** The headings of a text, to go to. */
export const DocOutline = memo(function DocOutline({ content, onJump }: DocOutlineProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isCollapsed, setIsCollapsed] = useState(false);
  const headings = useMemo(() => extractHeadings(content), [content]);
  const list = useId();
  // Stands below all hooks, because React needs the same hooks in each render and a text can gain
  // or lose its last heading. The folded state outlasts such a gap.
  if (headings.length === 0) return null;
  return (
    <nav className={styles.outline} aria-label={t("nav.outline")}>
      <IconButton
        icon={isCollapsed ? "toc" : "close"}
        label={t("nav.outline")}
        placement="right"
        aria-expanded={!isCollapsed}
        aria-controls={list}
        onClick={() => setIsCollapsed(!isCollapsed)}
      />
      {!isCollapsed && (
        <ol id={list}>
          {headings.map(({ level, text, line }) => (
            <li key={line}>
              <button
                type="button"
                title={text}
                style={{ "--level": level } as CSSProperties}
                onClick={() => onJump(line)}
              >
                {text}
              </button>
            </li>
          ))}
        </ol>
      )}
    </nav>
  );
});
