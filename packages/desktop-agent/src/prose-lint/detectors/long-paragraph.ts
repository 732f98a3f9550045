/*
 * Reports each paragraph whose text in the rule's layer has more than 200 visible characters, with
 * the finding hung on the start of that text.
 */
import type { HandlerFinding, HandlerScanContext } from "./handler-context";
import { anchoredFinding, proseParagraphs } from "./prose-paragraphs";

const LONG_PARAGRAPH_CHARS = 200;

export function findLongParagraph(context: HandlerScanContext): HandlerFinding[] {
  return proseParagraphs(context)
    .filter(({ visibleChars }) => visibleChars > LONG_PARAGRAPH_CHARS)
    .flatMap(({ offsetAt, visibleChars }) =>
      anchoredFinding(context, offsetAt(0), `本段叙述 ${visibleChars} 字，超过 ${LONG_PARAGRAPH_CHARS} 字`),
    );
}
