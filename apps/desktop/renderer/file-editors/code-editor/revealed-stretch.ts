import type { Text } from "@codemirror/state";
import type { FileReveal } from "../../store/file-tabs/file-tab";
import { textOf } from "./find-in-source";

/** The text that is meant, at its place or behind it; else the place alone. */
export function revealedStretch(document: Text, { line, column = 1, text }: FileReveal): { from: number; to: number } {
  const target = document.line(Math.min(Math.max(1, line), document.lines));
  const start = target.from + Math.min(Math.max(0, column - 1), target.length);
  const found = text ? textOf(document).indexOf(text, start) : -1;
  return text && found >= 0 ? { from: found, to: found + text.length } : { from: start, to: start };
}
