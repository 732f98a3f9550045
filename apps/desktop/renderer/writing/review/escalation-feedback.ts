import { cutText, type EscalateFinding } from "@tessary/shared-contracts";
import type { Disposition } from "../../agent-panel/escalate-findings";

const MAX_QUOTE_UNITS = 30;
const WORDS: Partial<Record<Disposition, string>> = { accept: "接受为真相", revise: "修订" };

/**
 * The author's dispositions as the writing agents read them. The numbers are those of the whole list, so they leave gaps
 * where a finding was passed over.
 */
export function synthesizeEscalateFeedback(
  items: readonly Pick<EscalateFinding, "quote">[],
  picks: readonly (Disposition | undefined)[],
  supplement: string,
): string {
  const parts = items.flatMap(({ quote }, at) => {
    const disposition = picks[at];
    const word = disposition && WORDS[disposition];
    return word ? `#${at + 1} [${cutText(quote, MAX_QUOTE_UNITS)}] ${word}` : [];
  });
  const addition = supplement.trim();
  return parts.join("；") + (addition && `\n补充说明：${addition}`);
}
