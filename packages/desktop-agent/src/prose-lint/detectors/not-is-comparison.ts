import type { HandlerFinding, HandlerScanContext } from "./handler-context";

const STOP_CHARS = /[。！？!?\n]/;
const SOFT_SEPARATORS = "，,、；;：:";
const HARD_SEPARATORS = "。.！!？?";
/** "不是你就是我" offers a choice, it corrects nothing. */
const COMPACT_EITHER_OR_PREV = "不就也";
const TAG_PARTICLES = "吗吧嘛";
const AFFIRMATION_TAG_PARTICLES = "的啊呀呢";
const AFFIRMATION_TAG_BOUNDARY = "，,。.！!？?、；;：:\n\r\t ";
/** Bounds for the search of the positive half and for what follows it, in characters. */
const MAX_NEGATIVE_SPAN = 80;
const MAX_POSITIVE_SPAN = 80;
const SHORTEST_COMPARISON = 4;

/** "不是A，而是B": a sentence that first denies one thing to assert another. */
export function findNotIsComparisons({ view }: Pick<HandlerScanContext, "view">): HandlerFinding[] {
  const findings: HandlerFinding[] = [];
  let start = view.indexOf("不是");
  while (start !== -1) {
    let length = 0;
    // "是不是" asks.
    if (view[start - 1] !== "是") {
      const candidate = view.slice(start);
      const markerEnd = findPositiveFlipEnd(candidate);
      if (markerEnd !== -1) length = extractFinding(candidate, markerEnd).length;
    }
    if (length >= SHORTEST_COMPARISON) findings.push({ index: start, length });
    start = view.indexOf("不是", start + Math.max(length, 2));
  }
  return findings;
}

/** Where the word ends that turns to the positive half; -1 without one. The candidate begins with "不是". */
export function findPositiveFlipEnd(candidate: string): number {
  let hasCrossedSeparator = false;
  for (let at = 2; at < candidate.length && at - 2 <= MAX_NEGATIVE_SPAN; at++) {
    const character = candidate.charAt(at);
    if (startsWithAt(candidate, at, "而是")) return at + 2;
    if (SOFT_SEPARATORS.includes(character)) {
      const next = skipGap(candidate, at + 1);
      if (startsWithAt(candidate, next, "而是")) return next + 2;
      if (isPositiveIs(candidate, next)) return next + 1;
      hasCrossedSeparator = true;
    } else if (HARD_SEPARATORS.includes(character)) {
      const next = skipGap(candidate, at + 1);
      if (isPositiveIs(candidate, next)) return next + 1;
      if (character !== ".") return -1;
      hasCrossedSeparator = true;
    } else if (STOP_CHARS.test(character)) {
      return -1;
    } else if (
      character === "是" &&
      !hasCrossedSeparator &&
      !COMPACT_EITHER_OR_PREV.includes(candidate.charAt(at - 1))
    ) {
      return at + 1;
    }
  }
  return -1;
}

/** An "是" that asserts, and neither asks ("是吗") nor agrees ("是的"). */
function isPositiveIs(text: string, at: number): boolean {
  return text[at] === "是" && !isOneOf(text[at + 1], TAG_PARTICLES) && !isAffirmationTagAt(text, at);
}

export function isAffirmationTagAt(text: string, at: number): boolean {
  const boundary = text[at + 2];
  return (
    text[at] === "是" &&
    isOneOf(text[at + 1], AFFIRMATION_TAG_PARTICLES) &&
    (boundary === undefined || AFFIRMATION_TAG_BOUNDARY.includes(boundary))
  );
}

/** The comparison up to the end of its sentence. */
export function extractFinding(candidate: string, markerEnd: number): string {
  const tail = candidate.slice(markerEnd, markerEnd + MAX_POSITIVE_SPAN);
  const stop = tail.search(STOP_CHARS);
  return trimTrailingNoise(candidate.slice(0, markerEnd) + (stop === -1 ? tail : tail.slice(0, stop)));
}

export function trimTrailingNoise(text: string): string {
  return text.replace(/[\s|）)】\]]+$/, "");
}

export function startsWithAt(text: string, offset: number, needle: string): boolean {
  return text.startsWith(needle, offset);
}

/** Past the blanks that may follow a separator. A line break ends the search instead. */
export function skipGap(candidate: string, offset: number): number {
  let next = offset;
  while (isOneOf(candidate[next], " \u3000")) next++;
  return next;
}

function isOneOf(character: string | undefined, characters: string): boolean {
  return character !== undefined && characters.includes(character);
}
