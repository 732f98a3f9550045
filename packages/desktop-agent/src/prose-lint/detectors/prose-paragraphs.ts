import { isMasked } from "../scan/ranges";
import type { ScanContext } from "../scan/scan-context";
import type { ScanLine } from "../scan/scan-lines";
import { visibleLength } from "../scan/visible-characters";
import type { HandlerFinding, HandlerScanContext, ProjectedLine } from "./handler-context";

/** A paragraph as far as it belongs to the rule's layer. */
export interface ProseParagraph extends ProjectedLine {
  line: ScanLine;
  visibleChars: number;
}

const known = new WeakMap<HandlerScanContext, readonly ProseParagraph[]>();

/** The paragraphs that have anything in the rule's layer: with narration, those of speech alone are missing. */
export function proseParagraphs(context: HandlerScanContext): readonly ProseParagraph[] {
  const paragraphs = known.get(context) ?? cutOutParagraphs(context);
  known.set(context, paragraphs);
  return paragraphs;
}

function cutOutParagraphs(context: HandlerScanContext): ProseParagraph[] {
  return context.lines
    .filter((line) => isProse(context, line))
    .map((line) => {
      const projected = context.projectLine(line);
      return { ...projected, line, visibleChars: visibleLength(projected.text) };
    })
    .filter(({ visibleChars }) => visibleChars > 0);
}

export function isProse({ maskedRanges }: ScanContext, { text, start, structural }: ScanLine): boolean {
  return text.trim() !== "" && !structural && !isMasked(maskedRanges, start);
}

/** The finding of a detector that hangs it on a short stretch; none where there is no place for it. */
export function anchoredFinding(context: HandlerScanContext, start: number, message: string): HandlerFinding[] {
  const anchor = context.shortAnchor(start);
  return anchor ? [{ index: anchor.start, length: anchor.end - anchor.start, message }] : [];
}
