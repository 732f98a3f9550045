import { memo, useMemo, useState } from "react";
import { Progress } from "../kit/progress";
import { stripFrontmatter } from "../store/chapter-files/front-matter";
import { useAppStore } from "../store/use-app-store";
import { countMarkup } from "./count-text";
import styles from "./editor-status-bar.module.css";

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

function Counts({ content }: { content: string }) {
  const goal = useAppStore((state) => state.wordCountGoal);
  const [showsDetails, setShowsDetails] = useState(false);
  const { chars, totalChars, lines, paragraphs, words } = useMemo(
    () => countMarkup(stripFrontmatter(content)),
    [content],
  );
  const reached = Math.min(100, Math.round((chars / goal) * 100));
  return (
    <>
      {showsDetails && (
        <span className={styles.details}>
          <span>{totalChars} 字符</span>
          <span>{lines} 行</span>
          <span>{paragraphs} 段落</span>
          <span>~{Math.max(1, Math.ceil(words / WORDS_PER_MINUTE))} 分钟阅读</span>
        </span>
      )}
      <button type="button" aria-expanded={showsDetails} onClick={() => setShowsDetails(!showsDetails)}>
        {goal > 0 ? (
          <>
            <Progress value={reached / 100} aria-label={`${chars} / ${goal} 字`} className={styles.progress} />
            <span>
              {chars} / {goal} 字
            </span>
            <span>{reached}%</span>
          </>
        ) : (
          `${chars} 字`
        )}
      </button>
    </>
  );
}
