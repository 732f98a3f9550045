import { closeHistory } from "@tiptap/pm/history";
import type { EditorView } from "@tiptap/pm/view";

const SENTENCE_END = /[。！？…!?.][\p{Pe}\p{Pf}"']*\s*$/u;
/** Belongs to the sentence before it. */
const STILL_SENTENCE = /^[\s\p{Pe}\p{Pf}\p{Po}]/u;

/**
 * Before something is typed. Whoever writes without a pause would otherwise lose a whole page with one step back: each
 * sentence and each paragraph begins a step of its own.
 */
export function beginStepWithSentence(view: EditorView, typed = ""): void {
  if (view.composing || STILL_SENTENCE.test(typed)) return;
  const { parent, parentOffset } = view.state.selection.$from;
  const before = parent.textBetween(Math.max(0, parentOffset - 10), parentOffset, null, "\n");
  if (before === "" || SENTENCE_END.test(before)) view.dispatch(closeHistory(view.state.tr));
}
