import { useCallback, useEffect, useMemo, useRef } from "react";
import { prefersReducedMotion } from "../kit/motion";
import type { KeptPlace } from "../rich-text/kept-place";
import { RichTextEditor } from "../rich-text/rich-text-editor";
import type { ChosenPassage, SelectionAction } from "../rich-text/rich-text-editor-props";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import { askAboutPassage } from "./ask-about-passage";
import { DocOutline } from "./doc-outline";
import { EditorStatusBar } from "./editor-status-bar";
import styles from "./file-editor.module.css";
import { headingAt, revealInEditor } from "./file-places";
import type { TabText } from "./tab-text";
import { useKeyboardRequest } from "./use-keyboard-request";
import { readWrittenFile } from "./written-file";

/** A chapter or note to write in. Front matter and chapter markers are held aside meanwhile. */
export function MarkdownEditor({ file, tabText }: { file: FileTab; tabText: TabText }) {
  const { id, path, content } = file;
  const root = useRef<HTMLDivElement>(null);
  const keptPlace = useRef<KeptPlace>(undefined);
  const written = useMemo(() => ({ file: readWrittenFile(tabText.text), revision: ++lastRevision }), [tabText]);

  // A text from elsewhere makes a new editor: the author stays where they were.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new editor has to be scrolled
  useEffect(() => {
    const page = pageIn(root.current);
    if (page && file.scrollTop && !file.reveal) page.scrollTop = file.scrollTop;
  }, [written]);
  useKeyboardRequest(root, path);
  const keepPlace = () => {
    const page = pageIn(root.current);
    if (page) useAppStore.getState().updateFileViewport(path, { scrollTop: page.scrollTop });
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: a place is looked up once, in the text that it was asked for
  const reveal = useMemo(() => file.reveal && revealInEditor(content, file.reveal), [file.reveal]);

  const jump = useCallback(
    (line: number) => {
      const text = useAppStore.getState().openFiles.find((tab) => tab.id === id)?.content ?? "";
      const headings = pageIn(root.current)?.querySelectorAll("h1, h2, h3, h4, h5, h6");
      const behavior = prefersReducedMotion() ? "auto" : "smooth";
      headings?.[headingAt(text, line)]?.scrollIntoView({ behavior, block: "start" });
    },
    [id],
  );

  return (
    <div ref={root} className={styles.editor} onScrollEndCapture={keepPlace}>
      <DocOutline content={content} onJump={jump} />
      <RichTextEditor
        key={written.revision}
        label={file.name}
        content={written.file.body}
        format="markdown"
        placeholder="Start writing..."
        flush
        bubbleMenu
        onChange={(markdown, unedited) => tabText.handOver(written.file.withBody(markdown, unedited))}
        onSelectionAction={(action: SelectionAction, passage: ChosenPassage) =>
          askAboutPassage(useAppStore, path, action, passage)
        }
        keptPlace={keptPlace}
        reveal={reveal}
        onRevealHandled={() => useAppStore.getState().clearFileReveal(path)}
      />
      <EditorStatusBar content={content} fileType="Markdown" />
    </div>
  );
}

let lastRevision = 0;

/** What scrolls: it holds the text itself. */
const pageIn = (root: HTMLElement | null) => root?.querySelector("[data-text-editor]")?.parentElement;
