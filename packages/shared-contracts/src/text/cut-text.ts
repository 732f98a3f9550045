import { characterBoundary } from "./character-boundary";

/** The text, or its first `maxUnits` UTF-16 units and the note where it is longer. */
export function cutText(text: string, maxUnits: number, note = "…"): string {
  return text.length <= maxUnits ? text : text.slice(0, characterBoundary(text, maxUnits)) + note;
}

/** The same by characters as a reader counts them. */
export function truncateChars(text: string, maxChars: number): string {
  const characters = [...text];
  return characters.length <= maxChars ? text : `${characters.slice(0, maxChars).join("")}…`;
}
