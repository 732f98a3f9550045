import TurndownService from "turndown";
import { writeAddress } from "./bare-addresses";
import { BLANK, CLOSE, EMPTY_PARAGRAPH, HELD_SPACE, LINE_END, OPEN, release, TAB, TILDE } from "./held-characters";
import { isEditorTag } from "./html-elements";
import { reader } from "./markdown-reader";
import { escapeBrackets, escapePiece } from "./prose-escapes";

type Rule = (content: string, element: HTMLElement) => string;

/** HTML with held white space to Markdown with held marks. */
export const converter = new TurndownService({
  headingStyle: "atx",
  codeBlockStyle: "fenced",
  bulletListMarker: "-",
  emDelimiter: "*",
  strongDelimiter: "**",
  hr: "---",
  // The converter's own rules never see an element without text.
  blankReplacement: (content, node) => {
    const element = node as HTMLElement & { isBlock: boolean };
    if (/^(?:P|H[1-6])$/.test(element.nodeName)) return paragraph(content, element);
    if (/^[UO]L$/.test(element.nodeName)) return list(content, element);
    if (element.nodeName === "LI") return listItem(content, element);
    return element.isBlock ? "\n\n" : "";
  },
});
converter.escape = escapePiece;

function addRule(elements: TurndownService.Filter, replacement: Rule): void {
  converter.addRule(String(elements), {
    filter: elements,
    replacement: (text, node) => replacement(text, node as HTMLElement),
  });
}

const asBlock = (content: string) => `\n\n${content}\n\n`;

const ONLY_BLANKS = new RegExp(`^[${BLANK}${TAB}${LINE_END}\n]*$`);

/** Breaks before an empty line or at the end of a paragraph: their marks would be read as text. */
const IDLE_BREAKS = new RegExp(`(?:\\\\\n| {2}\n)+(?=[ ${BLANK}${TAB}]*(?:[\n${LINE_END}]|$))`, "g");

const paragraph: Rule = (written, element) => {
  const content = withoutStrayMarks(written, element).replace(IDLE_BREAKS, (marks) => marks.replace(/[^\n]/g, ""));
  if (itemOf(element)) return element.previousElementSibling ? asBlock(content) : `\n${content}\n`;
  const standsAlone = element.parentElement?.id === "turndown-root";
  return asBlock(standsAlone && ONLY_BLANKS.test(content) ? EMPTY_PARAGRAPH : content);
};
addRule("p", paragraph);

/** The list item that an element stands in. Those of task lists hold their text in a box beside the checkbox. */
function itemOf({ parentElement }: HTMLElement): HTMLElement | undefined {
  const item = parentElement?.nodeName === "DIV" ? parentElement.parentElement : parentElement;
  return item?.nodeName === "LI" ? item : undefined;
}

/**
 * Not every overlap of emphasis can be written: between Han characters, marks beside marks may be read as text. There some
 * emphasis is given up, italics beside bold text first.
 */
function withoutStrayMarks(written: string, element: HTMLElement): string {
  if (!/[*~]/.test(written)) return written;
  const copy = element.cloneNode(true) as HTMLElement;
  let content = written;
  for (const givenUp of ["strong + em, em:has(+ strong)", "em", "strong", "s"]) {
    if (marksIn(shownText(content)) === marksIn(element.textContent ?? "")) return content;
    for (const mark of copy.querySelectorAll(givenUp)) mark.replaceWith(...mark.childNodes);
    // The converter would cut a break at the end in two.
    content = converter.turndown(copy.innerHTML + BLANK).slice(0, -BLANK.length);
  }
  return content;
}

const shownText = (content: string) =>
  reader.renderInline(release(content.replaceAll(TILDE, "\\~")), { isTag: isEditorTag }).replace(/<[^>]*>/g, "");
const marksIn = (text: string) => release(text).replace(/[^*~]/g, "").length;

const LINE_ENDS = new RegExp(`(?: {2}|\\\\)\\n|${LINE_END}`, "g");
/** The reader drops such signs from the end of a heading. */
const CLOSING_SIGNS = new RegExp(`(^|[${BLANK}${TAB}])(?=#+[${BLANK}${TAB}]*$)`);
addRule(["h1", "h2", "h3", "h4", "h5", "h6"], (content, element) => {
  const text = withoutStrayMarks(content, element).replace(LINE_ENDS, BLANK).replace(CLOSING_SIGNS, "$1\\");
  if (ONLY_BLANKS.test(text)) return paragraph(text, element);
  return asBlock(`${"#".repeat(Number(element.nodeName.slice(1)))} ${text}`);
});

/** A line that holds only a break needs a mark of its own, or it would end the paragraph. */
addRule("br", (_content, { previousSibling: before }) => (!before || endsLine(before) ? "\\\n" : "  \n"));

const endsLine = (node: Node): boolean =>
  node.nodeName === "BR" || !!node.textContent?.endsWith(LINE_END) || (!!node.lastChild && endsLine(node.lastChild));

const SPACE_OR_BREAK = String.raw`(?:[${HELD_SPACE}]| {2}\n|\\\n)*`;
const EDGES = new RegExp(`^(${SPACE_OR_BREAK})(.*?)(${SPACE_OR_BREAK})$`, "s");

/** Marks hold only right beside the text: white space and breaks at the edges move outside. */
const marked =
  (mark: string): Rule =>
  (content) => {
    const [, before = "", text = "", after = ""] = EDGES.exec(content) ?? [];
    return before + (text && mark + text + mark) + after;
  };
addRule(["strong", "b"], marked("**"));
addRule(["em", "i"], marked("*"));
addRule(["s", "del"], marked("~~"));

addRule(
  (node) => node.nodeName === "A" && !!node.getAttribute("href"),
  (content, link) => {
    const address = link.getAttribute("href") ?? "";
    if (release(link.textContent ?? "") === address && /^(?:https?|mailto):[^\s<>]+$/i.test(address)) {
      return standsFree(link) ? writeAddress(address, textBehind(link)) : `<${address}>`;
    }
    const title = link.getAttribute("title")?.replace(/["\\]/g, "\\$&");
    return `[${escapeBrackets(content)}](${linkDestination(address)}${title ? ` "${title}"` : ""})`;
  },
);

/** Right behind a word the reader begins no address, and marks behind one would become part of it. */
function standsFree({ previousSibling, nextSibling }: HTMLElement): boolean {
  const isMark = nextSibling && !["#text", "BR"].includes(nextSibling.nodeName);
  return !isMark && !/[\w.+-]$/.test(previousSibling?.textContent ?? "");
}

const textBehind = ({ nextSibling }: HTMLElement) => release(escapePiece(nextSibling?.textContent ?? ""));

function linkDestination(address: string): string {
  const isPlain = /^(?:[^\s<>()\\]|\([^\s<>()\\]*\))*$/.test(address);
  return isPlain ? address : `<${address.replace(/[<>\\]/g, "\\$&")}>`;
}

const list: Rule = (content, element) => (itemOf(element) ? `\n${content}\n` : asBlock(content));
addRule(["ul", "ol"], list);

const TYPED_BOX = new RegExp(`^${OPEN}[xX${BLANK}]${CLOSE}(?=${BLANK})`);
const LEADING_BLANKS = new RegExp(`^[${BLANK}${TAB}\n]+`);

const listItem: Rule = (content, item) => {
  const marker = listMarker(item);
  const nextLine = " ".repeat(marker.length);
  const text = content
    .trim()
    .replace(LEADING_BLANKS, "")
    .replace(TYPED_BOX, escapeBrackets)
    .replace(/\n(?=[^\n])/g, `\n${nextLine}`)
    .replaceAll(LINE_END, LINE_END + nextLine);
  // A sign alone on its line is text.
  if (ONLY_BLANKS.test(text)) return "";
  return `${marker}${checkbox(item)}${text}`.trimEnd() + (item.nextElementSibling ? "\n" : "");
};
addRule("li", listItem);

function listMarker(item: HTMLElement): string {
  const list = item.parentElement;
  const isOther = list !== null && hasOtherSign(list);
  if (list?.nodeName !== "OL") return isOther ? "* " : "- ";
  const number = Number(list.getAttribute("start") ?? 1) + Array.from(list.children).indexOf(item);
  return `${number}${isOther ? ")" : "."} `;
}

/** Two lists of a kind, one behind the other, would be read as one: every other one has the other sign. */
function hasOtherSign(list: Element): boolean {
  let former = list.previousElementSibling;
  while (/^(?:P|[UO]L)$/.test(former?.nodeName ?? "") && ONLY_BLANKS.test(former?.textContent ?? "")) {
    former = former?.previousElementSibling ?? null;
  }
  return former?.nodeName === list.nodeName && !hasOtherSign(former);
}

function checkbox(item: HTMLElement): string {
  if (item.getAttribute("data-type") !== "taskItem") return "";
  return item.getAttribute("data-checked") === "true" ? "[x] " : "[ ] ";
}
/** The editor's own checkbox. */
addRule("label", () => "");

addRule("blockquote", (content) => {
  const quoted = content.trim().replaceAll(LINE_END, `${LINE_END}> `).replace(/^/gm, "> ");
  return asBlock(quoted.replace(/^((?:> )*>) $/gm, "$1"));
});
