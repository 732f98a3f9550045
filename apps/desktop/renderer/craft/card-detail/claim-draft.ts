import type { CraftCard, CraftCardPatch } from "@tessary/shared-contracts";
import { baselineDraft, type CraftCardDraft, linesOf } from "../craft-view";

/**
 * What a typed text changes of its card; nothing when it says the same. Title and claim are never emptied, and each line
 * of a list field is an item.
 */
export function changeByText(card: CraftCard, field: keyof CraftCardDraft, text: string): CraftCardPatch | undefined {
  const stored = baselineDraft(card)[field];
  if (field === "title" || field === "condensed") {
    const typed = text.trim();
    if (typed === "" || typed === stored) return undefined;
    return field === "title" ? { title: typed } : { claim: { condensed: typed } };
  }
  const lines = linesOf(text);
  return lines.join("\n") === stored ? undefined : { claim: { [field]: lines } };
}
