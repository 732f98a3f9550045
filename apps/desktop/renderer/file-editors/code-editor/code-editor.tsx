import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { FindReplaceBar, type FindWish } from "../../rich-text/find-replace-bar";
import { findModeOf, useFindRequest } from "../../rich-text/find-requests";
import { isComposing } from "../../shell/keys";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { EditorStatusBar } from "../editor-status-bar";
import { useKeyboardRequest } from "../use-keyboard-request";
import styles from "./code-editor.module.css";
import { findInSource } from "./find-in-source";
import { type SourceView, useSourceView } from "./use-source-view";

interface CodeEditorProps {
  file: FileTab;
  /** Set in the author's reading font. */
  isStory?: boolean;
}

/** A text as it stands in the file, with line numbers. Give it the tab's id as its `key`. */
export function CodeEditor({ file, isStory }: CodeEditorProps) {
  const root = useRef<HTMLElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const [findWish, setFindWish] = useState<FindWish>();
  const source = useSourceView(page, file);
  useFindRequest(root, true, setFindWish);
  useKeyboardRequest(file.path, source && (() => source.view.focus()));

  const hearKey = (event: KeyboardEvent) => {
    const mode = findModeOf(event);
    if (!mode || !(event.ctrlKey || event.metaKey) || event.defaultPrevented || isComposing(event)) return;
    event.preventDefault();
    setFindWish({ mode });
  };
  const closeFind = () => {
    setFindWish(undefined);
    source?.view.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the text inside takes the keys, this hears those of the find bar too
    <section ref={root} className={styles.editor} data-story={isStory || undefined} onKeyDown={hearKey}>
      {source && findWish && <FindBar {...source} wish={findWish} onClose={closeFind} />}
      <div ref={page} className={styles.page} />
      <EditorStatusBar
        content={file.content}
        fileType={file.name.slice(file.name.lastIndexOf(".") + 1).toUpperCase()}
      />
    </section>
  );
}

function FindBar({ view, document, wish, onClose }: SourceView & { wish: FindWish; onClose: () => void }) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new adapter tells the bar of the new text
  const adapter = useMemo(() => findInSource(view), [view, document]);
  return <FindReplaceBar adapter={adapter} wish={wish} onClose={onClose} />;
}
