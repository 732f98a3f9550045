import { type ChangeSet, type ChangeSpec, Transaction } from "@codemirror/state";
import { EditorView, type ViewUpdate } from "@codemirror/view";

/** Steps that can be taken back. */
const HISTORY_LIMIT = 200;
/** What is typed without a longer pause is one step. */
const COALESCE_MS = 400;

export interface EditHistory {
  /** Call it for each change of the view. */
  record(update: ViewUpdate): void;
  undo(view: EditorView): void;
  redo(view: EditorView): void;
  /** A step of its own, whatever was typed right before. */
  replace(view: EditorView, changes: ChangeSpec): void;
  forget(): void;
}

/** Takes typing back. It keeps what has changed and not whole texts, of which two hundred long ones would fill the memory. */
export function createEditHistory(now: () => number = Date.now): EditHistory {
  let undoable: ChangeSet[] = [];
  let redoable: ChangeSet[] = [];
  let lastChangeAt = Number.NEGATIVE_INFINITY;

  /** Moves the newest step from one stack to the other; `opposite` leads back. */
  function restore(view: EditorView, from: ChangeSet[], to: ChangeSet[]) {
    const changes = from.pop();
    if (!changes) return;
    to.push(changes.invert(view.state.doc));
    lastChangeAt = Number.NEGATIVE_INFINITY;
    let caret = 0;
    changes.iterChangedRanges((_from, _to, _start, end) => {
      caret = end;
    });
    view.dispatch({
      changes,
      selection: { anchor: caret },
      effects: EditorView.scrollIntoView(caret),
      annotations: Transaction.addToHistory.of(false),
      userEvent: "input.replace.undo",
    });
    view.focus();
  }

  return {
    record({ transactions, startState }) {
      let { doc } = startState;
      for (const transaction of transactions) {
        const { changes } = transaction;
        const inverse = changes.invert(doc);
        doc = transaction.newDoc;
        if (!transaction.docChanged || transaction.annotation(Transaction.addToHistory) === false) continue;
        const isComposing =
          transaction.isUserEvent("input.type.compose") && !transaction.isUserEvent("input.type.compose.start");
        const last = undoable.at(-1);
        // A word of an input method is one step, however long its keys take.
        if (last && (isComposing || now() - lastChangeAt <= COALESCE_MS))
          undoable[undoable.length - 1] = inverse.compose(last);
        else {
          undoable.push(inverse);
          if (undoable.length > HISTORY_LIMIT) undoable.shift();
          redoable = [];
        }
        lastChangeAt = now();
      }
    },
    undo: (view) => restore(view, undoable, redoable),
    redo: (view) => restore(view, redoable, undoable),
    replace(view, changes) {
      lastChangeAt = Number.NEGATIVE_INFINITY;
      view.dispatch({ changes, userEvent: "input.replace" });
      lastChangeAt = Number.NEGATIVE_INFINITY;
    },
    forget() {
      undoable = [];
      redoable = [];
      lastChangeAt = Number.NEGATIVE_INFINITY;
    },
  };
}
