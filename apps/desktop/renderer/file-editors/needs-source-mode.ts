import { isEditorTag } from "../markdown/html-elements";
import { isMarkdownRoundTripLossy, stripCodeSpans } from "../markdown/round-trip-check";
import { stripFrontmatter } from "../store/chapter-files/front-matter";
import { stripChapterMarkers } from "./chapter-markers";

/** The rich-text editor draws every line of a text, and writes all of it at each pause in typing. */
const LONGEST_RICH_TEXT = 300_000;

const COMMENT = /<!--[\s\S]*?-->/;
const LINE_BREAK = /<br\s*\/?>/gi;
const FOOTNOTE = /^\[\^[^\]\s]+\]:/m;
const INDENTED_CODE =
  /(?:^|\n[ \t]*\n)(?: {4}|\t)[ \t]*[^\s\u2E80-\u9FFF\uFF00-\uFFEF“”‘’—…][^\n\u3000-\u9FFF\uFF00-\uFFEF]*(?:\n|$)/;
/** Chinese paragraphs are indented with blanks too, and come back as they were. Among them a line such as "3" is no code. */
const INDENTED_PROSE = /^(?: {4}|\t)[^\n]*[\u2E80-\u2FFF\u3400-\u9FFF]/m;

export type SourceModeReason = "long" | "lossy";

/** Why a text is to be edited as it stands in the file. Undefined when the rich-text editor can carry it. */
export function needsSourceMode(text: string): SourceModeReason | undefined {
  if (text.length > LONGEST_RICH_TEXT) return "long";
  const prose = stripCodeSpans(stripChapterMarkers(stripFrontmatter(text)).body).replace(LINE_BREAK, "");
  const isLossy = [COMMENT, FOOTNOTE].some((pattern) => pattern.test(prose));
  const holdsCode = INDENTED_CODE.test(prose) && !INDENTED_PROSE.test(prose);
  return isLossy || holdsCode || holdsTag(prose) || isMarkdownRoundTripLossy(text) ? "lossy" : undefined;
}

function holdsTag(prose: string): boolean {
  for (let at = prose.indexOf("<"); at >= 0; at = prose.indexOf("<", at + 1)) {
    if (isEditorTag(prose, at)) return true;
  }
  return false;
}
