/*
 * Looks for short quoted words within lines that also have narration, and reports them as one
 * finding from three on, placed at the first. It depends on a rule scoped to the quoted layer,
 * since the ranges of each line come from the rule's layer. A line of speech alone is dropped
 * beforehand.
 */
import type { TextRange } from "../scan/ranges";
import { visibleLength } from "../scan/visible-characters";
import type { HandlerFinding, HandlerScanContext } from "./handler-context";
import { isProse } from "./prose-paragraphs";

const QUOTE_EMPHASIS_MIN_HITS = 3;
const QUOTE_EMPHASIS_MAX_VISIBLE = 4;
const QUOTE_EMPHASIS_MAX_SAMPLES = 6;
const QUOTE_EMPHASIS_PUNCTUATION_PATTERN = /[。！？!?…，,；;：:.]/;
const QUOTE_EMPHASIS_SPEECH_VERB_PATTERN = /[说道问喊答念叫回吼骂写读唱嘀咕]/;

/** Short words that the narration puts in quotation marks to lend them weight. */
export function findQuoteEmphasis(context: HandlerScanContext): HandlerFinding[] {
  const { content, layers } = context;
  const emphases = context.lines
    .filter(({ start, text }) => visibleLength(layers.narrative.slice(start, start + text.length)) > 0)
    .filter((line) => isProse(context, line))
    .flatMap((line) => context.layerRangesOfLine(line))
    .filter((range) => isEmphasis(content, range));
  const [first] = emphases;
  // Repeats count towards the three, while the samples name each word once.
  if (!first || emphases.length < QUOTE_EMPHASIS_MIN_HITS) return [];
  const samples = [...new Set(emphases.map((range) => innerText(content, range)))].slice(0, QUOTE_EMPHASIS_MAX_SAMPLES);
  const message = `叙述里 1-4 字短词加引号强调 ${emphases.length} 处；样本：${samples.join("、")}`;
  return [{ index: first.start, length: first.end - first.start, message }];
}

/** Neither a 【】 block nor speech: that has punctuation, or a verb of speaking right beside it. */
function isEmphasis(content: string, range: TextRange): boolean {
  const inner = innerText(content, range);
  const length = visibleLength(inner);
  // In 他说「爱」 the 说 stands within the six units before the opening mark, so the word is taken for
  // speech.
  const beside = content.slice(Math.max(0, range.start - 6), range.start) + content.slice(range.end, range.end + 3);
  return (
    content[range.start] !== "【" &&
    length >= 1 &&
    length <= QUOTE_EMPHASIS_MAX_VISIBLE &&
    !QUOTE_EMPHASIS_PUNCTUATION_PATTERN.test(inner) &&
    !QUOTE_EMPHASIS_SPEECH_VERB_PATTERN.test(beside)
  );
}

/**
 * The range includes both quotation marks, one unit each.
 */
function innerText(content: string, { start, end }: TextRange): string {
  return content.slice(start + 1, end - 1);
}
