/*
 * Reads the selection as plain text, and for a chosen passage also the whole text and the
 * passage's place in it. All of it is written by the same function, so the offset fits the whole
 * text.
 */
import type { Node } from "@tiptap/pm/model";
import type { EditorState } from "@tiptap/pm/state";
import type { ChosenPassage, EditorSelection } from "./rich-text-editor-props";

/** The selected text; undefined when nothing is selected that can be read. */
export function selectedText({ doc, selection }: EditorState): EditorSelection | undefined {
  const { from, to } = selection;
  const text = from === to ? "" : textBetween(doc, from, to);
  return text === "" ? undefined : { text, from, to };
}

export function choosePassage(state: EditorState): ChosenPassage | undefined {
  const selected = selectedText(state);
  if (!selected) return undefined;
  const wholeText = textBetween(state.doc, 0, state.doc.content.size);
  // Counted in letters, not document positions: 二。 behind 一。 starts at position 5, but at offset 2
  // + 2 = 4.
  return { ...selected, wholeText, offset: textBetween(state.doc, 0, selected.from).length };
}

const textBetween = (document: Node, from: number, to: number) =>
  document.textBetween(from, to, "\n\n", ({ type }) => (type.name === "hardBreak" ? "\n" : ""));
