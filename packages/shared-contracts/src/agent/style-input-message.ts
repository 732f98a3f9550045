export const STYLE_INPUT_FRAGMENT_MARKER = "[style-input-fragment]";
export const STYLE_INPUT_NOTES_MARKER = "[style-input-notes]";

/** A sample of prose whose style the book is to imitate, with the author's notes on it. */
export interface StyleInput {
  fragment: string;
  notes?: string;
}

/** The user message that carries a style sample. Throws when one of the texts holds a line that is a marker. */
export function buildStyleInputMessage(fragment: string, notes?: string): string {
  assertNoMarkerLine(fragment, "fragment");
  const message = `${STYLE_INPUT_FRAGMENT_MARKER}\n${fragment}`;
  if (!notes) return message;
  assertNoMarkerLine(notes, "notes");
  return `${message}\n${STYLE_INPUT_NOTES_MARKER}\n${notes}`;
}

export function assertNoMarkerLine(text: string, where: "fragment" | "notes"): void {
  const lines = new Set(text.split("\n").map((line) => line.trim()));
  const found = [STYLE_INPUT_FRAGMENT_MARKER, STYLE_INPUT_NOTES_MARKER].find((marker) => lines.has(marker));
  if (found) throw new Error(`${where} contains the reserved marker line ${found}`);
}

/** The sample in a message, or null when the message carries none. Text before the first marker line is ignored. */
export function parseStyleInputMessage(content: string): StyleInput | null {
  const marker = content.indexOf(STYLE_INPUT_FRAGMENT_MARKER);
  if (marker === -1 || (marker > 0 && content[marker - 1] !== "\n")) return null;
  const afterMarker = content.slice(marker + STYLE_INPUT_FRAGMENT_MARKER.length);
  if (afterMarker !== "" && !afterMarker.startsWith("\n")) return null;

  const rest = afterMarker.slice(1);
  const notesLine = `\n${STYLE_INPUT_NOTES_MARKER}`;
  const notesAt = rest.indexOf(notesLine);
  const afterNotes = notesAt === -1 ? undefined : rest.slice(notesAt + notesLine.length);
  if (afterNotes === undefined || (afterNotes !== "" && !afterNotes.startsWith("\n"))) return { fragment: rest };
  return { fragment: rest.slice(0, notesAt), notes: afterNotes.slice(1) };
}
