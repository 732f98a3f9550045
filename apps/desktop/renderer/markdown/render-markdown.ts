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
  FORBID_ATTR: ["style"],
};

/** The only way in which Markdown becomes markup of the page. */
export function renderMarkdown(content: string): string {
  return sanitizeHtml(reader.render(content, { isTag: isHtmlTag }));
}

/** For markup that came from a file of the author's. */
export const sanitizeHtml = (html: string): string => DOMPurify.sanitize(html, FORBIDDEN);
