import type { Editor } from "@tiptap/core";
import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useI18n } from "../locales/use-i18n";
import { ContextMenu, type ContextMenuItem } from "../shell/context-menu/context-menu";
import { isComposing } from "../shell/keys";
import { useAppStore } from "../store/use-app-store";
import { editorMenu } from "./editor-menu";
import { findInRichText } from "./find-in-rich-text";
import { FindReplaceBar, type FindWish } from "./find-replace-bar";
import { findModeOf, useFindRequest } from "./find-requests";
import { KEEP_WHITE_SPACE } from "./read-markdown";
import { resolveRevealRange } from "./reveal-range";
import styles from "./rich-text-editor.module.css";
import type { RichTextEditorProps } from "./rich-text-editor-props";
import { showRange } from "./show-range";
import { asHtml, createTextEditor } from "./text-editor";
import { BubbleToolbar, FormattingToolbar } from "./toolbars";

/**
 * Text with headings, lists and emphasis. It reads `content` once: a host that has another text to edit makes a new editor,
 * by its `key`, or hands the text to a `keptEditor`. A view to read follows its `content`.
 */
export function RichTextEditor(props: RichTextEditorProps) {
  const { content, format, editable = true, flush, bubbleMenu, disableFind, reveal } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const root = useRef<HTMLElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const editor = useEditor(page, props);
  const [findWish, setFindWish] = useState<FindWish>();
  const [menu, setMenu] = useState<{ x: number; y: number; items: ContextMenuItem[] }>();
  const canFind = editable && !disableFind;
  useFindRequest(root, canFind, setFindWish);

  useEffect(() => {
    if (!editor || editor.isEditable === editable) return;
    editor.setEditable(editable, false);
  }, [editor, editable]);

  const shown = useRef({ content, format });
  useEffect(() => {
    if (!editor || editable) return;
    if (shown.current.content === content && shown.current.format === format) return;
    shown.current = { content, format };
    editor.commands.setContent(asHtml({ content, format }), { emitUpdate: false, parseOptions: KEEP_WHITE_SPACE });
  }, [editor, editable, content, format]);

  const latest = useLatest(props);
  useEffect(() => {
    if (!editor || !reveal) return;
    const range = resolveRevealRange(editor.state.doc, reveal);
    if (range) {
      editor.view.focus();
      showRange(editor.view, range);
    }
    latest.current.onRevealHandled?.();
  }, [editor, reveal, latest]);

  const hearKey = (event: KeyboardEvent) => {
    const isShortcut = (event.ctrlKey || event.metaKey) && !event.defaultPrevented && !isComposing(event);
    const mode = findModeOf(event);
    if (!canFind || !isShortcut || !mode) return;
    event.preventDefault();
    setFindWish({ mode });
  };
  const closeFind = () => {
    setFindWish(undefined);
    editor?.view.focus();
  };
  const openMenu = (event: MouseEvent) => {
    // The fields of the find bar have a menu of their own: this one would paste over the match in the text.
    if (!editor || !editable || !page.current?.contains(event.target as Node)) return;
    event.preventDefault();
    const { onSelectionAction, extraContextItems } = props;
    const items = editorMenu(editor, {
      t,
      openFind: () => setFindWish({ mode: "find" }),
      onSelectionAction,
      extraContextItems,
    });
    setMenu({ x: event.clientX, y: event.clientY, items });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the text inside takes the keys, this hears those of its bars too
    <section
      ref={root}
      className={styles.editor}
      data-flush={flush || undefined}
      data-editable={editable || undefined}
      onKeyDown={hearKey}
      onContextMenu={openMenu}
    >
      {editor && findWish && canFind && <FindBar editor={editor} wish={findWish} onClose={closeFind} />}
      {editor && editable && <FormattingToolbar editor={editor} />}
      <div ref={page} className={styles.page} />
      {editor && editable && bubbleMenu && <BubbleToolbar editor={editor} />}
      {menu && <ContextMenu {...menu} onClose={() => setMenu(undefined)} />}
    </section>
  );
}

function FindBar({ editor, wish, onClose }: { editor: Editor; wish: FindWish; onClose: () => void }) {
  const [document, setDocument] = useState(editor.state.doc);
  useEffect(() => {
    const follow = () => setDocument(editor.state.doc);
    follow();
    editor.on("update", follow);
    return () => {
      editor.off("update", follow);
    };
  }, [editor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new adapter tells the bar of the new document
  const adapter = useMemo(() => findInRichText(editor.view), [editor, document]);
  return <FindReplaceBar adapter={adapter} wish={wish} onClose={onClose} />;
}

/** An editor in `page` for as long as the component is shown. */
function useEditor(page: { current: HTMLElement | null }, props: RichTextEditorProps): Editor | undefined {
  const [editor, setEditor] = useState<Editor>();
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const spellCheck = useAppStore((state) => state.spellCheck);
  const latest = useLatest({ ...props, spellCheck, placeholder: props.placeholder || t("editor.startWriting") });

  // Not in a layout effect: those end and begin anew when something beside the editor is still loading.
  useEffect(() => {
    if (!page.current) return;
    const { keptEditor } = latest.current;
    const text = keptEditor?.current ?? createTextEditor(latest);
    if (keptEditor) keptEditor.current = text;
    text.show(page.current, latest);
    setEditor(text.editor);
    return keptEditor ? text.hide : text.destroy;
  }, [page, latest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: both are attributes of the element, which is drawn anew
  useEffect(() => {
    editor?.view.setProps({});
  }, [editor, spellCheck, props.label]);
  return editor;
}

/** For what happens outside of rendering. */
function useLatest<Value>(value: Value): { current: Value } {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
