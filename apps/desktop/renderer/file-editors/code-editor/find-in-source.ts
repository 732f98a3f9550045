import { isolateHistory } from "@codemirror/commands";
import type { ChangeSpec, Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { FindAdapter } from "../../rich-text/find-replace-bar";

/** Lines that stay in sight above a place that is shown. */
const LINES_ABOVE = 2;

/** Selects a stretch and brings it into view. The keyboard stays where it is. */
export function showStretch(view: EditorView, from: number, to: number): void {
  view.dispatch({
    selection: { anchor: from, head: to },
    effects: EditorView.scrollIntoView(from, { y: "start", yMargin: LINES_ABOVE * view.defaultLineHeight }),
  });
}

export function findInSource(view: EditorView): FindAdapter {
  /** A step of its own, whatever was typed right before. */
  const replace = (changes: ChangeSpec) =>
    view.dispatch({ changes, userEvent: "input.replace", annotations: isolateHistory.of("full") });
  return {
    getText: () => textOf(view.state.doc),
    highlight: ({ start, end }) => showStretch(view, start, end),
    replaceOne({ start, end }, replacement) {
      replace({ from: start, to: end, insert: replacement });
    },
    replaceAll(matches, replacement) {
      replace(matches.map(({ start, end }) => ({ from: start, to: end, insert: replacement })));
    },
  };
}

const texts = new WeakMap<Text, string>();

/** Joined once for each state of the document, which may have millions of characters. */
export function textOf(document: Text): string {
  const text = texts.get(document) ?? document.toString();
  texts.set(document, text);
  return text;
}
