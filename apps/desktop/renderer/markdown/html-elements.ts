import { matchesAt } from "./markdown-reader";

const ATTRIBUTE = String.raw`\s+[a-z_:][\w:.-]*(?:\s*=\s*(?:[^"'=<>${"`"}\s]+|'[^']*'|"[^"]*"))?`;

/** A whole opening or closing tag of one of the elements, from its "<". */
export function tagPattern(elements: readonly string[]): string {
  return `<(?:(?:${elements.join("|")})(?:${ATTRIBUTE})*\\s*/?|/(?:${elements.join("|")})\\s*)>`;
}

/** Elements that the rich-text editor would drop or change. */
export const FOREIGN_ELEMENTS = [
  ...["table", "thead", "tbody", "tr", "td", "th"],
  ...["div", "span", "section", "article", "figure", "figcaption"],
  ...["img", "iframe", "video", "audio", "details", "summary", "mark", "sub", "sup", "kbd"],
];

const EDITOR_ELEMENTS = [
  ...["p", "br", "h1", "h2", "h3", "h4", "h5", "h6", "ul", "ol", "li", "blockquote", "pre", "hr"],
  ...["strong", "b", "em", "i", "s", "del", "strike", "code", "a"],
];

export const KNOWN_TAG = tagPattern([...EDITOR_ELEMENTS, ...FOREIGN_ELEMENTS]);
const KNOWN_TAG_HERE = new RegExp(KNOWN_TAG, "iy");

/** For the editor: a tag that is neither its own nor watched by the round-trip check would vanish unseen. */
export const isEditorTag = (text: string, at: number): boolean => matchesAt(KNOWN_TAG_HERE, text, at);

const TAG_NAME = /<\/?([a-z][a-z\d-]*)(?=[\s/>]|$)/iy;
const known = new Map<string, boolean>();

/** For display: what the browser knows is HTML, comments included; "<林晚>" and "<name>" are text. Needs the page. */
export function isHtmlTag(text: string, at: number): boolean {
  if (text.startsWith("<!--", at)) return true;
  TAG_NAME.lastIndex = at;
  const name = TAG_NAME.exec(text)?.[1]?.toLowerCase();
  return name !== undefined && isHtmlElement(name);
}

export function isHtmlElement(name: string): boolean {
  const answer =
    known.get(name) ?? (!name.includes("-") && !(document.createElement(name) instanceof HTMLUnknownElement));
  known.set(name, answer);
  return answer;
}
