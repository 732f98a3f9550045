import { Text, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { registerEditorContentFlush } from "../../store/file-tabs/editor-flush";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { useAppStore } from "../../store/use-app-store";
import { type TabText, useTabText } from "../tab-text";
import { createEditHistory, type EditHistory } from "./edit-history";
import { showStretch, textOf } from "./find-in-source";
import { revealedStretch } from "./revealed-stretch";
import { createSourceView, firstVisibleIn } from "./source-view";

/** Typed text reaches its tab after this pause. */
const CONTENT_DEBOUNCE_MS = 200;

export interface SourceView {
  view: EditorView;
  history: EditHistory;
  /** Another one after each change. */
  document: Text;
}

/** An editor in `page` that works on the tab's text for as long as the component is shown. */
export function useSourceView(page: RefObject<HTMLElement | null>, file: FileTab): SourceView | undefined {
  const [source, setSource] = useState<SourceView>();
  const tabText = useTabText(file);
  const spellCheck = useAppStore((state) => state.spellCheck);
  const latest = useRef({ file, spellCheck });
  useLayoutEffect(() => {
    latest.current = { file, spellCheck };
  });
  /** The text that the view shows, with what was typed since. */
  const shown = useRef<{ tabText: TabText; dropTyped: () => void }>(undefined);

  const keepPlaceNow = useRef<() => void>(undefined);
  useLayoutEffect(() => () => keepPlaceNow.current?.(), []);

  // Not in a layout effect: those end and begin anew when something beside the editor is still loading.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a later text is put into the same view, see below
  useEffect(() => {
    const { selectionStart = 0, selectionEnd = selectionStart, firstVisible = 0 } = latest.current.file;
    if (!page.current) return;
    const document = readLines(tabText.text);
    const within = (offset: number) => Math.min(Math.max(0, offset), document.length);
    const history = createEditHistory();
    let textTimer: ReturnType<typeof setTimeout> | undefined;
    let placeTimer: ReturnType<typeof setTimeout> | undefined;

    const dropTyped = () => {
      clearTimeout(textTimer);
      textTimer = undefined;
    };
    const deliver = () => {
      if (textTimer === undefined || !shown.current) return;
      dropTyped();
      shown.current.tabText.handOver(textOf(view.state.doc));
    };
    const keepPlace = () => {
      clearTimeout(placeTimer);
      const { from, to } = view.state.selection.main;
      const place = { selectionStart: from, selectionEnd: to, firstVisible: firstVisibleIn(view) };
      useAppStore.getState().updateFileViewport(latest.current.file.path, place);
    };
    const keepPlaceSoon = () => {
      clearTimeout(placeTimer);
      placeTimer = setTimeout(keepPlace, CONTENT_DEBOUNCE_MS);
    };

    const view = createSourceView({
      parent: page.current,
      state: { doc: document, selection: { anchor: within(selectionStart), head: within(selectionEnd) } },
      firstVisible: within(firstVisible),
      extensions: [
        EditorView.contentAttributes.of(() => ({
          "aria-label": latest.current.file.name,
          "data-text-editor": "",
          spellcheck: String(latest.current.spellCheck),
        })),
        EditorView.updateListener.of((update) => {
          if (update.selectionSet || update.docChanged) keepPlaceSoon();
          if (!update.docChanged) return;
          setSource({ view, history, document: update.state.doc });
          if (update.transactions.some((transaction) => transaction.annotation(Transaction.remote))) return;
          history.record(update);
          clearTimeout(textTimer);
          textTimer = setTimeout(deliver, CONTENT_DEBOUNCE_MS);
          // What was replaced, or undone is no typing that might go on.
          if (update.transactions.some((transaction) => transaction.isUserEvent("input.replace"))) deliver();
        }),
        EditorView.domEventHandlers({
          blur() {
            deliver();
            keepPlace();
          },
          scroll: keepPlaceSoon,
          keydown(event) {
            const key = event.key.toLowerCase();
            if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== "z" && key !== "y")) return false;
            if (key === "y" || event.shiftKey) history.redo(view);
            else history.undo(view);
            return true;
          },
          // From the browser's own menus.
          beforeinput({ inputType }) {
            if (inputType !== "historyUndo" && inputType !== "historyRedo") return false;
            if (inputType === "historyUndo") history.undo(view);
            else history.redo(view);
            return true;
          },
        }),
      ],
    });
    shown.current = { tabText, dropTyped };
    keepPlaceNow.current = keepPlace;
    setSource({ view, history, document });
    const unregister = registerEditorContentFlush(deliver);
    return () => {
      deliver();
      clearTimeout(placeTimer);
      unregister();
      view.destroy();
    };
  }, [page]);

  const view = source?.view;
  const history = source?.history;
  useLayoutEffect(() => {
    if (!view || !history || !shown.current || shown.current.tabText === tabText) return;
    shown.current.dropTyped();
    shown.current.tabText = tabText;
    putText(view, tabText.text);
    history.forget();
  }, [view, history, tabText]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: an attribute of the text, which is drawn anew
  useEffect(() => view?.dispatch({}), [view, spellCheck]);

  const { reveal, path } = file;
  useEffect(() => {
    if (!view || !reveal) return;
    const { from, to } = revealedStretch(view.state.doc, reveal);
    view.focus();
    showStretch(view, from, to);
    useAppStore.getState().clearFileReveal(path);
  }, [view, reveal, path]);
  return source;
}

const readLines = (text: string): Text => Text.of(text.split("\n"));

/** Only what differs is replaced: the cursor stays in its sentence. */
function putText(view: EditorView, text: string): void {
  const next = readLines(text);
  const [before, after] = [textOf(view.state.doc), textOf(next)];
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from++;
  let same = 0;
  while (
    same < shorter - from &&
    before.charCodeAt(before.length - 1 - same) === after.charCodeAt(after.length - 1 - same)
  )
    same++;
  if (from === before.length && from === after.length) return;
  view.dispatch({
    changes: { from, to: before.length - same, insert: next.slice(from, after.length - same) },
    annotations: Transaction.remote.of(true),
  });
}
