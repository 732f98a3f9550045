import { mergeRanges, type TextRange } from "./ranges";
import { splitLines, type TextLine } from "./scan-lines";

const FENCE = /^\s{0,3}(`{3,}|~{3,})/;
const CLOSING_FENCE = /^\s{0,3}(`{3,}|~{3,})\s*$/;
const BRACKETED_ADDRESS = /<[a-z][a-z\d+.-]*:[^>\n]*>/gi;
const ADDRESS = /(?<![a-z\d_])https?:\/\/[^\s)]+/gi;

/** What is no prose: front matter, code, links and addresses. No finding begins there, and no fix touches it. */
export function computeMaskedRanges(text: string): readonly TextRange[] {
  const lines = splitLines(text);
  const masked: TextRange[] = [];
  const frontMatter = maskFrontmatter(lines);
  if (frontMatter) masked.push(frontMatter);
  let fence: { start: number; run: string } | undefined;
  for (const line of lines) {
    if (frontMatter && line.start < frontMatter.end) continue;
    if (fence) {
      // The same character at least as often, since the opening run stands at its head.
      if (!CLOSING_FENCE.exec(line.text)?.[1]?.startsWith(fence.run)) continue;
      masked.push({ start: fence.start, end: line.end });
      fence = undefined;
    } else {
      const run = FENCE.exec(line.text)?.[1];
      if (run) fence = { start: line.start, run };
      else masked.push(...maskInline(line));
    }
  }
  if (fence) masked.push({ start: fence.start, end: text.length });
  return mergeRanges(masked);
}

/** Nothing when its end is missing: the text then begins with a horizontal rule. */
function maskFrontmatter(lines: readonly TextLine[]): TextRange | undefined {
  if (lines[0]?.text.trim() !== "---") return undefined;
  const last = lines.slice(1).find(({ text }) => ["---", "..."].includes(text.trim()));
  return last && { start: 0, end: last.end };
}

function maskInline({ start, text }: TextLine): TextRange[] {
  // Hardly a line of prose has any of it.
  if (!/[`[<]|:\/\//.test(text)) return [];
  // Behind the last closing bracket each opening one would be followed to the end of the line.
  const addresses = [
    ...text.slice(0, text.lastIndexOf(">") + 1).matchAll(BRACKETED_ADDRESS),
    ...text.matchAll(ADDRESS),
  ];
  const spans = addresses.map(({ index, 0: { length } }) => ({ start: index, end: index + length }));
  return [...spans, ...links(text), ...codeSpans(text)].map((span) => ({
    start: start + span.start,
    end: start + span.end,
  }));
}

/** Links and images. Searched by hand: as a pattern, a long row of opening brackets takes seconds. */
function links(text: string): TextRange[] {
  const spans: TextRange[] = [];
  let start = text.indexOf("[");
  while (start !== -1) {
    const endOfLabel = text.indexOf("]", start);
    if (endOfLabel === -1) break;
    let next = endOfLabel + 1;
    if (text[next] === "(") {
      const end = text.indexOf(")", next);
      if (end === -1) break;
      next = end + 1;
      spans.push({ start: text[start - 1] === "!" ? start - 1 : start, end: next });
    }
    start = text.indexOf("[", next);
  }
  return spans;
}

/** Searched by hand: as a pattern with a back-reference, a long row of backticks takes seconds. */
function codeSpans(text: string): TextRange[] {
  const spans: TextRange[] = [];
  let start = text.indexOf("`");
  while (start !== -1) {
    const end = endOfCodeSpan(text, start);
    // Without a second backtick behind this one no later one has a partner either.
    if (end === undefined) break;
    spans.push({ start, end });
    start = text.indexOf("`", end);
  }
  return spans;
}

/** The opening run counts as long as possible, and shorter only when nothing closes it. */
function endOfCodeSpan(text: string, start: number): number | undefined {
  let length = 1;
  while (text[start + length] === "`") length++;
  for (; length > 0; length--) {
    const closing = text.indexOf("`".repeat(length), start + length + 1);
    if (closing !== -1) return closing + length;
  }
  return undefined;
}
