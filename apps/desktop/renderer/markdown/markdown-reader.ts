import MarkdownIt, { type Env, type StateBlock, type StateCore, type Token } from "markdown-it";
import cjkFriendly from "markdown-it-cjk-friendly";

/** How a text is read. The reader itself is one for the whole window. */
export interface Reading extends Env {
  /** Whether an HTML element opens or closes at this "<". Any other "<" is text. */
  isTag(text: string, at: number): boolean;
  /** Keep blank lines and indentation, which mean nothing in Markdown: the text will be written back. */
  keepLayout?: boolean;
}

export const reader = new MarkdownIt({ html: true, linkify: true, breaks: false }).use(cjkFriendly);

/** They stand among Han characters, but in Latin text too, so that the reader takes them for Latin ones. */
const CHINESE_PUNCTUATION = /[“”‘’…—]/;

/** Marks for emphasis hold beside them as they do beside Han characters. */
reader.inline.State = class extends reader.inline.State {
  override scanDelims(start: number, canSplitWord: boolean) {
    const delimiters = super.scanDelims(start, canSplitWord);
    const end = start + delimiters.length;
    const neighbours = [this.src[start - 1] ?? " ", (end < this.posMax && this.src[end]) || " "];
    const holdsBoth = canSplitWord && !neighbours.some((character) => /\s/.test(character));
    if (!holdsBoth || !neighbours.some((character) => CHINESE_PUNCTUATION.test(character))) return delimiters;
    return { ...delimiters, can_open: true, can_close: true };
  }
};

/** Han characters in addresses stay as written. */
reader.normalizeLink = (url) => url.replaceAll(" ", "%20");
reader.normalizeLinkText = (text) => text;
/** "name.com" in a story is no link. */
reader.linkify.set({ fuzzyLink: false, fuzzyEmail: false });

/** What makes "[name]: …" the definition of a link. Without an address it is a line of the story: "[系统]: 任务完成". */
export const LINK_DEFINITION = /\[[^[\]]+\]:\s*<?(?:https?:\/\/|mailto:|\.{0,2}\/|#)/iy;
const LIST_ITEM = /(?:[-+*]|\d{1,9}[.)])(?:[ \t]+[^ \t\n]|[ \t]*\n(?:[ \t]{2,}[^ \t\n]|[-+*] |\d{1,9}[.)] ))/y;
const HEADING = /#{1,6}[ \t]+[^ \t\n]/y;
const QUOTED_TEXT = /(?:>[> \t]*\n[ \t]*){0,9}>[> \t]*[^ \t\n>]/y;
/** Not "他走了。" above a ruling, which parts scenes. */
export const UNDERLINED_TITLE = /[^\n]*[^\n\s。！？…，；：”」』.!?,;:][ \t]*\n[ \t]*(?:=+|-+)[ \t]*(?:\n|$)/y;
/** A ruling without "|" below a line with one is no table. */
const TABLE = /[^\n]*\n[^\n]*\|/y;
const NAMED_OR_BACKTICKS = /`{3}|~{3,}[ \t]*[a-z]/iy;
const AUTOLINK = /<(?:https?|mailto):/iy;

export function matchesAt(pattern: RegExp, text: string, at: number): boolean {
  pattern.lastIndex = at;
  return pattern.test(text);
}

const readingOf = ({ env }: { env: Env }) => env as Reading;

/** Lets a rule for blocks see only the lines that `applies` accepts, by the offset where their text begins. */
function limitBlockRule(name: string, applies: (state: StateBlock, at: number) => boolean): void {
  const { ruler } = reader.block;
  const rule = ruler.__rules__[ruler.__find__(name)];
  if (!rule) throw new Error(`The Markdown reader has no rule "${name}"`);
  const { fn, alt } = rule;
  ruler.at(
    name,
    (state, line, endLine, silent) =>
      applies(state, (state.bMarks[line] ?? 0) + (state.tShift[line] ?? 0)) && fn(state, line, endLine, silent),
    { alt },
  );
}

limitBlockRule("html_block", (state, at) => readingOf(state).isTag(state.src, at));
limitBlockRule("reference", (state, at) => matchesAt(LINK_DEFINITION, state.src, at));
/** A number or sign alone on its line parts scenes; it begins no list and is no heading. */
limitBlockRule("list", (state, at) => matchesAt(LIST_ITEM, state.src, at));
limitBlockRule("heading", (state, at) => matchesAt(HEADING, state.src, at));
limitBlockRule("table", (state, at) => matchesAt(TABLE, state.src, at));
limitBlockRule("lheading", (state, at) => matchesAt(UNDERLINED_TITLE, state.src, at));
/** A line of tildes parts scenes too, and would turn the rest of the chapter into code. */
limitBlockRule("fence", (state, at) => matchesAt(NAMED_OR_BACKTICKS, state.src, at));
/** The rich-text editor refuses a quote without text. */
limitBlockRule("blockquote", (state, at) => matchesAt(QUOTED_TEXT, state.src, at));
limitBlockRule("code", (state) => !readingOf(state).keepLayout);

reader.inline.ruler.before("autolink", "angle_bracket", (state, silent) => {
  const { src, pos } = state;
  if (src[pos] !== "<" || matchesAt(AUTOLINK, src, pos) || readingOf(state).isTag(src, pos)) return false;
  if (!silent) state.pending += "<";
  state.pos++;
  return true;
});

/** Two blanks before a line's end break it; other blanks around it stay, as a browser drops them by itself. */
reader.inline.ruler.at("newline", (state, silent) => {
  if (state.src[state.pos] !== "\n") return false;
  if (!silent) {
    const breaks = state.pending.endsWith("  ");
    if (breaks) state.pending = state.pending.slice(0, blanksFrom(state.pending));
    state.push(breaks ? "hardbreak" : "softbreak", "br", 0);
  }
  state.pos++;
  return true;
});
reader.renderer.rules.hardbreak = () => "<br>";

reader.renderer.rules.html_block = (tokens, index, _options, env) => {
  const html = tokens[index]?.content ?? "";
  return html.replace(/</g, (bracket, at: number) => ((env as Reading).isTag(html, at) ? bracket : "&lt;"));
};

reader.core.ruler.after("block", "layout", (state) => {
  if (readingOf(state).keepLayout) state.tokens = withLayout(state);
});

/** Each blank line beyond the first becomes an empty paragraph, and paragraphs keep their blanks at both ends. */
function withLayout(state: StateCore): Token[] {
  const lines = state.src.split("\n");
  const isBlank = (line: number) => /^[ \t]*$/.test(lines[line] ?? "-");
  return state.tokens.flatMap((token, at) => {
    // The editor refuses a list item that does not begin with a paragraph.
    const opensWithoutText = token.type === "list_item_open" && state.tokens[at + 1]?.type !== "paragraph_open";
    if (opensWithoutText) return [token, ...emptyParagraph(state)];
    if (token.level !== 0 || token.nesting < 0 || !token.map) return token;
    const [first, end] = token.map;
    const text = state.tokens[at + 1];
    if (token.type === "paragraph_open" && text) {
      const indent = /^[ \t]*/.exec(lines[first] ?? "")?.[0] ?? "";
      const last = lines[end - 1] ?? "";
      text.content = indent + text.content + last.slice(blanksFrom(last));
    }
    let above = first;
    while (above > 0 && isBlank(above - 1)) above--;
    const surplus = above === 0 ? 0 : Math.max(0, first - above - 1);
    return [...Array.from({ length: surplus }, () => emptyParagraph(state)).flat(), token];
  });
}

/** Where the blanks at the end of a text begin. An expression for them would try each run of blanks before. */
function blanksFrom(text: string): number {
  let end = text.length;
  while (text[end - 1] === " " || text[end - 1] === "\t") end--;
  return end;
}

function emptyParagraph(state: StateCore): Token[] {
  return [new state.Token("paragraph_open", "p", 1), new state.Token("paragraph_close", "p", -1)];
}

reader.core.ruler.after("inline", "tasks", ({ tokens }) => {
  const openLists: Token[] = [];
  tokens.forEach((token, at) => {
    if (/^(?:bullet|ordered)_list_open$/.test(token.type)) openLists.push(token);
    if (/^(?:bullet|ordered)_list_close$/.test(token.type)) openLists.pop();
    const item = tokens[at - 2];
    const box = item?.type === "list_item_open" && token.type === "inline" && /^\[([ xX])\] /.exec(token.content);
    const text = token.children?.[0];
    if (!box || !text) return;
    text.content = text.content.slice(box[0].length);
    item.attrSet("data-type", "taskItem");
    item.attrSet("data-checked", String(box[1] !== " "));
    openLists.at(-1)?.attrSet("data-type", "taskList");
  });
});
