import { characterBoundary } from "@tessary/shared-contracts";

/** The beginning of a quoted passage on one line. `most`: UTF-16 units. */
export function quotationPreview(text: string, most: number): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > most ? `${line.slice(0, characterBoundary(line, most))}…` : line;
}
