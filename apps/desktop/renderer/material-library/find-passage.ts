import { type CharacterRange, normalizeMaterialText, withoutWhiteSpace } from "@tessary/shared-contracts";
import type { FileReveal } from "../store/file-tabs/file-tab";

export interface Passage {
  quote: string;
  /** Where it stood when it was quoted. */
  anchor: CharacterRange;
}

/**
 * Where a quotation begins in a derived text, and what of it stands in that line. Quotations may differ from their text
 * in white space, and run over the ends of paragraphs.
 */
export function findPassage(derivedText: string, { quote, anchor }: Passage): FileReveal {
  const text = normalizeMaterialText(derivedText);
  const signs = Array.from(withoutWhiteSpace(quote), (sign) => sign.replace(/[\\^$.*+?()[\]{}|]/, "\\$&"));
  const pattern = new RegExp(signs.join("[\\s\\u0085]*"));
  const inAnchor = pattern.exec(text.slice(anchor.charStart, anchor.charEnd));
  const found = inAnchor ?? pattern.exec(text);
  if (signs.length === 0 || !found) return { line: 1, text: quote };
  const start = found.index + (inAnchor ? anchor.charStart : 0);
  const lineStart = text.lastIndexOf("\n", start - 1) + 1;
  return {
    line: start === 0 ? 1 : text.slice(0, start).split("\n").length,
    column: start === 0 ? 1 : start - lineStart + 1,
    text: found[0].split("\n", 1)[0]?.trimEnd(),
  };
}
