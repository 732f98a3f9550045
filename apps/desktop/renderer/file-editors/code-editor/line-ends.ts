import { Text } from "@codemirror/state";
import { keepUntouched } from "../keep-untouched";

/** The lines of a file's text. The editor knows one kind of line end only. */
export const readLines = (text: string): Text => Text.of(text.split(/\r?\n/));

/** The edited text with the line ends of the file that it came from. */
export function withLineEndsOf(source: string, edited: string): string {
  if (!source.includes("\r\n")) return edited;
  const isMixed = /(?<!\r)\n/.test(source);
  return isMixed ? keepUntouched(source, source.replaceAll("\r\n", "\n"), edited) : edited.replaceAll("\n", "\r\n");
}
