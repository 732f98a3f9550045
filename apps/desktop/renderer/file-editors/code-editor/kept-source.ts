import { history, isolateHistory, redo, undo } from "@codemirror/commands";
import { Text, Transaction, type TransactionSpec } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { putCaretBack } from "../../rich-text/put-caret-back";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { useAppStore } from "../../store/use-app-store";
import { createLatestFlush } from "../../store/use-latest-flush";
import { type GivenText, tabTextOf } from "../tab-text";
import { changesTo } from "./changes-to";
import { textOf } from "./find-in-source";
import { createSourceView, firstVisibleIn, scrollToFirst } from "./source-view";

/** Typed text reaches its tab after this pause. */
const CONTENT_DEBOUNCE_MS = 200;
/** Steps that can be taken back. */
const HISTORY_LIMIT = 200;
/** What is typed without a longer pause is one step. */
const COALESCE_MS = 400;

/** What the component that shows the text wants of it. */
export interface SourceHost {
  file: FileTab;
  spellCheck: boolean;
  onChange(document: Text): void;
}

/** The source editor of a tab. It can leave the page and come back with its selection and all steps of undo. */
export interface KeptSource {
  readonly view: EditorView;
  show(page: HTMLElement, host: { current: SourceHost }): void;
  /** To be called while the text is still in the page. */
  keepPlace(): void;
  hide(): void;
  /** Shows a text that somebody else has put into the tab, perhaps while it was out of sight. */
  takeOver(given: GivenText): void;
}

const sources = new WeakMap<object, KeptSource>();

export function sourceOf(host: { current: SourceHost }): KeptSource {
  const tabText = tabTextOf(host.current.file);
  const known = sources.get(tabText);
  if (known) return known;
  const source = createSource(host);
  sources.set(tabText, source);
  tabText.onClose(() => source.view.destroy());
  return source;
}

function createSource(firstHost: { current: SourceHost }): KeptSource {
  let host = firstHost;
  const { file } = host.current;
  const { selectionStart = 0, selectionEnd = selectionStart } = file;
  const tabText = tabTextOf(file);
  let given = tabText.first;
  const document = Text.of(given.text.split("\n"));
  const within = (offset: number, { length } = document) => Math.min(Math.max(0, offset), length);
  let placeTimer: ReturnType<typeof setTimeout> | undefined;

  const typed = createLatestFlush<true>(() => tabText.handOver(textOf(view.state.doc)), CONTENT_DEBOUNCE_MS);
  const keepPlace = () => {
    clearTimeout(placeTimer);
    // What leaves the page also loses the keyboard, and nothing of it is in sight then.
    if (!view.dom.isConnected) return;
    const { from, to } = view.state.selection.main;
    const place = { selectionStart: from, selectionEnd: to, firstVisible: firstVisibleIn(view) };
    useAppStore.getState().updateFileViewport(host.current.file.path, place);
  };
  const keepPlaceSoon = () => {
    clearTimeout(placeTimer);
    placeTimer = setTimeout(keepPlace, CONTENT_DEBOUNCE_MS);
  };

  const view: EditorView = createSourceView({
    state: { doc: document, selection: { anchor: within(selectionStart), head: within(selectionEnd) } },
    extensions: [
      history({ minDepth: HISTORY_LIMIT, newGroupDelay: COALESCE_MS }),
      EditorView.contentAttributes.of(() => ({
        "aria-label": host.current.file.name,
        "data-text-editor": "",
        spellcheck: String(host.current.spellCheck),
      })),
      EditorView.updateListener.of((update) => {
        if (update.selectionSet || update.docChanged) keepPlaceSoon();
        if (!update.docChanged) return;
        host.current.onChange(update.state.doc);
        if (update.transactions.some((transaction) => transaction.annotation(Transaction.remote))) return;
        typed.hold(true);
        // What was replaced or taken back is no typing that might go on.
        const isStep = (event: string) => update.transactions.some((transaction) => transaction.isUserEvent(event));
        if (["input.replace", "undo", "redo"].some(isStep)) typed.flush();
      }),
      EditorView.domEventHandlers({
        blur() {
          typed.flush();
          keepPlace();
        },
        focus: (_event, focused) => putCaretBack(focused),
        scroll: keepPlaceSoon,
        // The window's menu sends these keys with all modifiers at once.
        keydown(event) {
          const key = event.key.toLowerCase();
          if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== "z" && key !== "y")) return false;
          if (key === "y" || event.shiftKey) redo(view);
          else undo(view);
          return true;
        },
      }),
    ],
  });

  return {
    view,
    show(page, shownBy) {
      host = shownBy;
      page.append(view.dom);
      scrollToFirst(view, within(host.current.file.firstVisible ?? 0, view.state.doc));
    },
    keepPlace,
    hide() {
      typed.flush();
      clearTimeout(placeTimer);
      view.dom.remove();
    },
    takeOver(next) {
      if (next === given) return;
      given = next;
      const canUndo = given.canUndo || typed.isHolding();
      typed.drop();
      view.dispatch(fromElsewhere({ changes: changesTo(view.state.doc, given.text) }, canUndo));
    },
  };
}

/** Undo passes over what others have written. */
const fromElsewhere = (change: TransactionSpec, canUndo: boolean): TransactionSpec => ({
  ...change,
  annotations: [Transaction.remote.of(true), canUndo ? isolateHistory.of("full") : Transaction.addToHistory.of(false)],
});
