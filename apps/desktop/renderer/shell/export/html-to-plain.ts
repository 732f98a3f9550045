import { tagPattern } from "../../markdown/html-elements";
import { reader } from "../../markdown/markdown-reader";

/** Every element of HTML, those of former days too. What looks like another tag was written by the author: "<林晚>". */
const HTML_ELEMENTS = [
  "a abbr acronym address applet area article aside audio b base basefont bdi bdo bgsound big blink blockquote body br",
  "button canvas caption center cite code col colgroup data datalist dd del details dfn dialog dir div dl dt em embed",
  "fieldset figcaption figure font footer form frame frameset h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe img",
  "input ins kbd label legend li link main map mark marquee math menu meta meter nav nobr noframes noscript object ol",
  "optgroup option output p param picture plaintext pre progress q rb rp rt rtc ruby s samp script search section select",
  "slot small source span strike strong style sub summary sup svg table tbody td template textarea tfoot th thead time",
  "title tr track tt u ul var video wbr xmp",
].flatMap((line) => line.split(" "));

const TAG = new RegExp(tagPattern(HTML_ELEMENTS), "gi");
const LINE_BREAK = new RegExp(tagPattern(["br"]), "gi");
const PARAGRAPH_END_AND_START = new RegExp(`</p\\s*>\\s*${tagPattern(["p", "pre"])}`, "gi");
const BLOCK = /^<\/?(?:p|div|section|article|h[1-6]|blockquote|li)/i;

/** A text without its tags; blocks begin on a line of their own. */
export const htmlToPlain = (text: string): string =>
  decodeHtmlEntities(text)
    .replace(/<!--[\s\S]*?-->/g, "")
    .replace(LINE_BREAK, "\n")
    .replace(PARAGRAPH_END_AND_START, "\n\n")
    .replace(TAG, (tag) => (BLOCK.test(tag) ? "\n" : ""));

const decodeHtmlEntities = (text: string): string =>
  text.replace(/&#?\w{1,31};/g, (reference) => reader.utils.unescapeAll(reference));
