/*
 * Turns the difference between a document and a new text into editor changes. Lines are compared
 * first, and each replaced stretch is then narrowed to the letters that differ. All offsets refer
 * to the document before any change.
 */
import { type ChangeSpec, Text } from "@codemirror/state";
import { changedLineByLine } from "../../text-diff/changed-lines";
import { textOf } from "./find-in-source";

/** What makes `text` of the document. Only what differs is replaced: the cursor stays in its sentence. */
export function changesTo(document: Text, text: string): ChangeSpec[] {
  const lines = textOf(document).split("\n");
  const nextLines = text.split("\n");
  return changedLineByLine(lines, nextLines).map(({ from, to, otherFrom, otherTo }) => {
    const added = nextLines.slice(otherFrom, otherTo);
    const isAtEnd = to === lines.length;
    const start = from < lines.length ? document.line(from + 1).from : document.length;
    // At the end the line break goes before the new lines: "a" becomes "a\nb" by inserting "\nb"
    // at 1. Elsewhere it follows them.
    if (from === to) return { from: start, insert: Text.of(isAtEnd ? ["", ...added] : [...added, ""]) };
    // Removing the last lines takes the break before them too: "a\nb" becomes "a" by deleting 1 to
    // 3.
    if (added.length === 0) {
      return isAtEnd
        ? { from: Math.max(0, start - 1), to: document.length }
        : { from: start, to: document.line(to + 1).from };
    }
    return replaceLetters(lines.slice(from, to).join("\n"), added.join("\n"), start);
  });
}

function replaceLetters(former: string, next: string, start: number): ChangeSpec {
  const shorter = Math.min(former.length, next.length);
  let same = 0;
  while (same < shorter && former.charCodeAt(same) === next.charCodeAt(same)) same++;
  let sameAtEnd = 0;
  // The bound keeps both ends from sharing a letter: for "aa" to "a" the start claims one, leaving
  // none for the end.
  while (sameAtEnd < shorter - same && former.at(-1 - sameAtEnd) === next.at(-1 - sameAtEnd)) sameAtEnd++;
  return {
    from: start + same,
    to: start + former.length - sameAtEnd,
    insert: Text.of(next.slice(same, next.length - sameAtEnd).split("\n")),
  };
}
