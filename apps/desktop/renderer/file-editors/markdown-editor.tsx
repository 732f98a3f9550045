import { useCallback, useDeferredValue, useEffect, useMemo, useRef } from "react";
import { prefersReducedMotion } from "../kit/motion";
import { layOutWholeText } from "../rich-text/drawn-in-pieces";
import { RichTextEditor } from "../rich-text/rich-text-editor";
import type { ChosenPassage, SelectionAction } from "../rich-text/rich-text-editor-props";
import type { TextEditor } from "../rich-text/text-editor";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import { askAboutPassage } from "./ask-about-passage";
import { DocOutline } from "./doc-outline";
import { EditorStatusBar } from "./editor-status-bar";
import styles from "./file-editor.module.css";
import { headingAt, revealInEditor } from "./file-places";
import { type GivenText, type TabText, tabTextOf } from "./tab-text";
import { useKeyboardRequest } from "./use-keyboard-request";
import { readWrittenFile, type WrittenFile } from "./written-file";

/** A chapter or note to write in. Front matter and chapter markers are held aside meanwhile. */
export function MarkdownEditor({ file }: { file: FileTab }) {
  const { id, path, content } = file;
  const root = useRef<HTMLDivElement>(null);
  const written = writtenTextOf(file);
  const { given } = written.tabText;
  useEffect(() => takeOver(written, given), [written, given]);
  // What goes through the whole text waits until the next key is answered.
  const latestContent = useDeferredValue(content);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only an editor that comes into sight has to be scrolled
  useEffect(() => {
    const page = pageIn(root.current);
    if (!page || !file.scrollTop || file.reveal) return;
    if (written.editor.current) layOutWholeText(written.editor.current.editor.view);
    page.scrollTop = file.scrollTop;
  }, []);
  useKeyboardRequest(path, () => written.editor.current?.editor.view.focus());
  const keepPlace = () => {
    const page = pageIn(root.current);
    const selection = written.editor.current?.editor.state.selection;
    if (!page || !selection) return;
    const { anchor: selectionStart, head: selectionEnd } = selection;
    useAppStore.getState().updateFileViewport(path, { scrollTop: page.scrollTop, selectionStart, selectionEnd });
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: a place is looked up once, in the text that it was asked for
  const reveal = useMemo(() => file.reveal && revealInEditor(content, file.reveal), [file.reveal]);

  const jump = useCallback(
    (line: number) => {
      const text = useAppStore.getState().openFiles.find((tab) => tab.id === id)?.content ?? "";
      const headings = pageIn(root.current)?.querySelectorAll("h1, h2, h3, h4, h5, h6");
      const behavior = prefersReducedMotion() ? "auto" : "smooth";
      if (written.editor.current) layOutWholeText(written.editor.current.editor.view);
      headings?.[headingAt(text, line)]?.scrollIntoView({ behavior, block: "start" });
    },
    [id, written],
  );

  return (
    <div ref={root} className={styles.editor} onScrollEndCapture={keepPlace} onBlurCapture={keepPlace}>
      <DocOutline content={latestContent} onJump={jump} />
      <RichTextEditor
        label={file.name}
        content={written.file.body}
        format="markdown"
        flush
        bubbleMenu
        onChange={(markdown, unedited) => {
          written.tabText.handOver(written.file.withBody(markdown, unedited));
          keepPlace();
        }}
        onSelectionAction={(action: SelectionAction, passage: ChosenPassage) =>
          askAboutPassage(useAppStore, path, action, passage)
        }
        keptEditor={written.editor}
        selection={{ anchor: file.selectionStart ?? 0, head: file.selectionEnd ?? 0 }}
        reveal={reveal}
        onRevealHandled={() => useAppStore.getState().clearFileReveal(path)}
      />
      <EditorStatusBar content={latestContent} fileType="Markdown" />
    </div>
  );
}

/** A tab's text and the editor in which it is written. Both last until the tab is closed. */
interface WrittenText {
  tabText: TabText;
  given: GivenText;
  file: WrittenFile;
  editor: { current?: TextEditor };
}

const writtenTexts = new WeakMap<TabText, WrittenText>();

function writtenTextOf(file: FileTab): WrittenText {
  const tabText = tabTextOf(file);
  const known = writtenTexts.get(tabText);
  if (known) return known;
  const { first } = tabText;
  const written: WrittenText = { tabText, given: first, file: readWrittenFile(first.text), editor: {} };
  writtenTexts.set(tabText, written);
  tabText.onClose(() => written.editor.current?.destroy());
  return written;
}

/** A text that somebody else has put into the tab, perhaps while it was out of sight. */
function takeOver(written: WrittenText, given: GivenText): void {
  if (written.given === given) return;
  written.given = given;
  written.file = readWrittenFile(given.text);
  written.editor.current?.takeOver(written.file.body, given.canUndo);
}

/** What scrolls: it holds the text itself. */
const pageIn = (root: HTMLElement | null) => root?.querySelector("[data-text-editor]")?.parentElement;
