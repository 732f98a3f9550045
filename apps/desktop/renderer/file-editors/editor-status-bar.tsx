/*
 * Shows the file type and, if the setting is on, the length of the text below an editor. Front
 * matter and markup are taken out before counting. The counts sit in a button that opens further
 * figures, and with a goal above zero it shows progress instead of the bare number.
 */
import { memo, useMemo, useState } from "react";
import { Progress } from "../kit/progress";
import { useI18n } from "../locales/use-i18n";
import { formatCount } from "../shell/format-count";
import { stripFrontmatter } from "../store/chapter-files/front-matter";
import { useAppStore } from "../store/use-app-store";
import { countMarkup } from "./count-text";
import styles from "./editor-status-bar.module.css";

/**
 * With 501 words the reading time is rounded up to 3 minutes, and an empty text still gives 1.
 */
const WORDS_PER_MINUTE = 250;

interface EditorStatusBarProps {
  content: string;
  fileType: string;
}

/** How long the text is, and how far to the author's goal. */
export const EditorStatusBar = memo(function EditorStatusBar({ content, fileType }: EditorStatusBarProps) {
  const showWordCount = useAppStore((state) => state.showWordCount);
  return (
    <footer className={styles.bar}>
      <span>{fileType}</span>
      {showWordCount && <Counts content={content} />}
    </footer>
  );
});

/**
 * Mounted only while the setting is on, so a hidden count costs no pass through the text.
 */
function Counts({ content }: { content: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const goal = useAppStore((state) => state.wordCountGoal);
  const [showsDetails, setShowsDetails] = useState(false);
  const { chars, totalChars, lines, paragraphs, words } = useMemo(
    () => countMarkup(stripFrontmatter(content)),
    [content],
  );
  const ofGoal = t("textCounts.ofGoal", { n: formatCount(chars), goal: formatCount(goal) });
  // 1500 of 2000 gives 75. At 2500 the bar and percentage stay at 100, while `ofGoal` still tells
  // the full count. A goal of 0 makes this useless, but then it isn't rendered.
  const reached = Math.min(100, Math.round((chars / goal) * 100));
  return (
    <>
      {showsDetails && (
        <span className={styles.details}>
          <span>{t("textCounts.withSpaces", { n: formatCount(totalChars) })}</span>
          <span>{t("textCounts.lines", { n: formatCount(lines) })}</span>
          <span>{t("textCounts.paragraphs", { n: formatCount(paragraphs) })}</span>
          <span>{t("textCounts.readingTime", { n: Math.max(1, Math.ceil(words / WORDS_PER_MINUTE)) })}</span>
        </span>
      )}
      <button type="button" aria-expanded={showsDetails} onClick={() => setShowsDetails(!showsDetails)}>
        {goal > 0 ? (
          <>
            <Progress value={reached / 100} aria-label={ofGoal} className={styles.progress} />
            <span>{ofGoal}</span>
            <span>{reached}%</span>
          </>
        ) : (
          t("textCounts.characters", { n: formatCount(chars) })
        )}
      </button>
    </>
  );
}
