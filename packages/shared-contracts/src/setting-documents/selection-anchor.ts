import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { characterBoundary } from "../text/character-boundary";

/** Remembers a selected passage so that it is found again after the text around it has changed. */
export const selectionAnchorSchema = z.object({
  quote: nonEmptyText,
  prefix: z.string(),
  suffix: z.string(),
  /** Where the passage stood when it was selected. */
  rangeHint: z.object({ from: z.number().int(), to: z.number().int() }),
});
export type SelectionAnchor = z.infer<typeof selectionAnchorSchema>;

/** The quote stays as the caller selected it, even where an editor's offsets count its text differently. */
export function buildSelectionAnchor(
  text: string,
  selectedText: string,
  from: number,
  to: number,
  contextChars = 50,
): SelectionAnchor {
  const start = Math.min(Math.max(from, 0), text.length);
  const end = Math.min(Math.max(to, start), text.length);
  return {
    quote: selectedText,
    prefix: text.slice(characterBoundary(text, Math.max(0, start - contextChars)), start),
    suffix: text.slice(end, characterBoundary(text, end + contextChars)),
    rangeHint: { from: start, to: end },
  };
}
