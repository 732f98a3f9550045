import DOMPurify from "dompurify";
import { isHtmlTag } from "./html-elements";
import { reader } from "./markdown-reader";

/**
 * The window's policy allows inline styles, so that one reply that quotes a web page could cover the whole window or
 * pose as one of its dialogs.
 */
const FORBIDDEN = {
  FORBID_TAGS: [
    ...["style", "form", "input", "button", "select", "option", "optgroup", "textarea"],
    ...["fieldset", "label", "legend", "datalist", "output"],
  ],
  FORBID_ATTR: ["style", "srcset", "poster", "background"],
};

/**
 * What is loaded from elsewhere tells that server what its address holds, and a web page can talk a model into writing the
 * author's text there. A picture becomes a link, which the author may follow.
 */
DOMPurify.addHook("afterSanitizeAttributes", (element) => {
  const address = element.getAttribute("src");
  if (address === null || !isElsewhere(address)) return;
  element.removeAttribute("src");
  if (element.localName !== "img") return;
  const link = document.createElement("a");
  link.href = address;
  link.textContent = element.getAttribute("alt") || address;
  element.replaceWith(link);
});

function isElsewhere(address: string): boolean {
  if (!URL.canParse(address, document.baseURI)) return false;
  const { protocol, origin } = new URL(address, document.baseURI);
  return protocol !== "data:" && origin !== location.origin;
}

/** The only way in which Markdown becomes markup of the page. */
export function renderMarkdown(content: string): string {
  return sanitizeHtml(reader.render(content, { isTag: isHtmlTag }));
}

/**
 * Where the last two blocks of a growing text begin. What comes next leaves those above as they are; its last line may still
 * turn out to belong to the block before it.
 */
export function startOfLastBlocks(content: string): number {
  const tokens = reader.parse(content, { isTag: isHtmlTag });
  const blocks = tokens.filter(({ level, nesting, map }) => level === 0 && nesting >= 0 && map);
  const line = blocks.at(-2)?.map?.[0] ?? 0;
  let start = 0;
  for (let passed = 0; passed < line; passed++) start = content.indexOf("\n", start) + 1;
  return start;
}

/** For markup that came from a file of the author's. */
export const sanitizeHtml = (html: string): string => DOMPurify.sanitize(html, FORBIDDEN);
