import { insertNewline, standardKeymap } from "@codemirror/commands";
import { EditorState, type Extension } from "@codemirror/state";
import { drawSelection, EditorView, keymap, lineNumbers } from "@codemirror/view";

/** Plain text with line numbers. Colours and fonts come from the style sheet around it. */
const plainText: Extension = [
  lineNumbers(),
  // Shows the selection also while the author is in the find bar.
  drawSelection({ cursorBlinkRate: 1_060 }),
  EditorView.lineWrapping,
  EditorState.allowMultipleSelections.of(false),
  keymap.of([{ key: "Enter", run: insertNewline, shift: insertNewline }, ...standardKeymap]),
  EditorView.theme({
    "&": { height: "100%", color: "var(--ink)" },
    "&.cm-focused": { outline: "none" },
    ".cm-scroller": { fontFamily: "inherit", lineHeight: "inherit", overflow: "auto" },
    ".cm-content": { padding: "0.75rem 0 30vh" },
    ".cm-line": { padding: "0 1.5rem 0 0.75rem" },
    ".cm-gutters": { border: "0", background: "none", color: "var(--ink-faint)", userSelect: "none" },
    ".cm-lineNumbers .cm-gutterElement": {
      minWidth: "3.25rem",
      padding: "0 0.25rem 0 0.75rem",
      fontFamily: "var(--font-sans)",
      fontSize: "0.75rem",
    },
    ".cm-cursor": { borderLeft: "1.5px solid var(--accent)" },
    "& > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": { background: "var(--selection)" },
    "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": { background: "var(--selection)" },
    // In very long lines the editor guesses widths from Latin letters, and would draw far too much of Han text.
    '.cm-line[style*="99999px"]': { letterSpacing: "0.5em" },
  }),
];

interface SourceViewSettings {
  state: Pick<Parameters<typeof EditorState.create>[0] & object, "doc" | "selection">;
  extensions: Extension;
}

export function createSourceView({ state, extensions }: SourceViewSettings): EditorView {
  return new EditorView({
    state: EditorState.create({ ...state, extensions: [extensions, plainText] }),
  });
}

export const scrollToFirst = (view: EditorView, firstVisible: number): void =>
  view.dispatch({ effects: EditorView.scrollIntoView(firstVisible, { y: "start", yMargin: 0 }) });

/** The first character in sight. */
export function firstVisibleIn(view: EditorView): number {
  const { top } = view.scrollDOM.getBoundingClientRect();
  const { left } = view.contentDOM.getBoundingClientRect();
  return view.posAtCoords({ x: left + 16, y: top + view.defaultLineHeight / 2 }, false);
}
