import type { RegexRule } from "../rules/rule-record";
import { countWhile } from "../scan/ranges";

/** One replacement of a pass: from where in the text before it, to where in the text after it. */
export interface AutoFixEdit {
  from: number;
  to: number;
  finalFrom: number;
  finalTo: number;
  rule: RegexRule;
}

/** What a rule has written, by its place in the fixed text. A deletion is empty. */
export interface AutoFixChange {
  from: number;
  to: number;
  rule: RegexRule;
}

/** The changes after one more pass. What the pass has written over is no change any more. */
export function transformAutoFixChanges(
  changes: readonly AutoFixChange[],
  edits: readonly AutoFixEdit[],
): AutoFixChange[] {
  const surviving = changes.filter((change) => !isWrittenOver(change, edits));
  return [
    ...surviving.map(({ from, to, rule }) => ({
      from: transformPosition(from, edits),
      to: transformPosition(to, edits),
      rule,
    })),
    ...edits.map(({ finalFrom, finalTo, rule }) => ({ from: finalFrom, to: finalTo, rule })),
  ];
}

function isWrittenOver({ from, to }: AutoFixChange, edits: readonly AutoFixEdit[]): boolean {
  const edit = edits[countWhile(edits, (candidate) => candidate.to <= from)];
  return edit !== undefined && to > edit.from;
}

/** Where a place of the text lies after the edits, which are in ascending order. */
export function transformPosition(position: number, edits: readonly AutoFixEdit[]): number {
  const passed = countWhile(edits, ({ from, to }) => from < position && to <= position);
  const next = edits[passed];
  if (next && next.from < position) return next.finalTo;
  const last = edits[passed - 1];
  return last ? position + last.finalTo - last.to : position;
}
