import { escapeAroundAddresses } from "./bare-addresses";
import { escapeEditorText } from "./escape-text";
import {
  AMPERSAND,
  CLOSE,
  HELD_SPACE,
  holdWhiteSpace,
  LESS_THAN,
  LINE_END,
  OPEN,
  release,
  TILDE,
} from "./held-characters";
import { isEditorTag, KNOWN_TAG } from "./html-elements";
import { matchesAt, reader, UNDERLINED_TITLE } from "./markdown-reader";

/**
 * Escapes one piece of text. Marks that mean something only beside others are held until the whole text stands and
 * `settleMarks` can see what is beside them.
 */
export function escapePiece(piece: string): string {
  const [first = "", ...others] = release(piece).split("\n");
  const lines = others.map((line, at) => {
    const makesHeading =
      at === 0 && /^[ \t]*=/.test(line) && matchesAt(UNDERLINED_TITLE, `${first || "x"}\n${line}`, 0);
    return makesHeading ? line.replace("=", "\\=") : escapeLine(line, escapeNextLine);
  });
  return holdWhiteSpace([escapeLine(first, escapeStart), ...lines].join("\n"));
}

function escapeLine(line: string, escapeBeginning: (text: string) => string): string {
  const indentation = /^[ \t]*/.exec(line)?.[0] ?? "";
  return indentation + escapeAroundAddresses(line.slice(indentation.length), escapeBeginning, escapeInside);
}

const HELD_MARKS: Readonly<Record<string, string>> = { "\\[": OPEN, "\\]": CLOSE, "<": LESS_THAN, "&": AMPERSAND };

function escapeStart(text: string): string {
  const tildesHeld = text.replace(/~~+/g, (run) => TILDE.repeat(run.length));
  const escaped = escapeEditorText(tildesHeld).replace(/^(\d+)\) /, "$1\\) ");
  return escaped.replace(/\\.|[<&]/g, (mark) => HELD_MARKS[mark] ?? mark);
}

/** The comma keeps away the rules for the start of a piece. */
const escapeInside = (text: string) => escapeStart(`,${text}`).slice(1);

/** What ends a paragraph at the beginning of a further line: a list, a heading, a quote, or a ruling. */
const INTERRUPTION = /^(?=[-+][ \t]+[^ \t]|-[- \t]*$|#{1,6}[ \t]+[^ \t]|>|[-:| \t]*\|[-:| \t]*$)/;
const FIRST_NUMBER = /^(0*1)(?=[.)][ \t]+[^ \t])/;

const escapeNextLine = (text: string) => escapeInside(text).replace(INTERRUPTION, "\\").replace(FIRST_NUMBER, "$1\\");

/** Writes the held marks: bare where the text reads the same, else with a backslash. */
export function settleMarks(text: string): string {
  const withTildes = text.includes(TILDE) ? text.split("\n\n").map(settleTildes).join("\n\n") : text;
  const settled = settleBrackets(withTildes).replace(HELD_ENTITY, settleEntity);
  return release(release(settled, LESS_THAN).replace(HELD_TAG, "\\<"));
}

const HELD_TAG = new RegExp(`${LESS_THAN}(?=${KNOWN_TAG.slice(1)}|(?:https?|mailto):)`, "gi");

const HELD_ENTITY = new RegExp(`${AMPERSAND}(#?\\w+;)`, "g");
const settleEntity = (_held: string, name: string) =>
  reader.utils.unescapeAll(`&${name}`) === `&${name}` ? `&${name}` : `\\&${name}`;

/** Behind a bracket: what makes a link of it, or the definition of one. */
const LINKING = `[([${OPEN}]|:[${HELD_SPACE}]*[<${LESS_THAN}]?(?:https?://|mailto:|\\.{0,2}/|#)`;
const LINKED_BRACKETS = new RegExp(`${OPEN}([^${OPEN}${CLOSE}]*)${CLOSE}(?=${LINKING})`, "gi");
const LINKED_CLOSE = new RegExp(`${CLOSE}(?=${LINKING})`, "gi");
const settleBrackets = (text: string) => text.replace(LINKED_BRACKETS, "\\[$1\\]").replace(LINKED_CLOSE, "\\]");

/** Inside a link, and for a box at the start of a list item, where every bracket counts. */
export const escapeBrackets = (text: string): string => text.replaceAll(OPEN, "\\[").replaceAll(CLOSE, "\\]");

/** The first of several tildes in front of a language's name, which would begin a block of code, also in a quote or a list. */
const FENCE = new RegExp(
  `(^|[\n${LINE_END}])((?:[ >${HELD_SPACE}]|- |\\d+\\. )*)${TILDE}(?=${TILDE}{2,}[${HELD_SPACE}]*[a-z])`,
  "gi",
);

/** Two tildes strike out only where two others follow that fit; "好的~~" stays as it is. */
function settleTildes(block: string): string {
  if (!block.includes(TILDE)) return block;
  const bare = release(block.replace(FENCE, "$1$2\\~"));
  const escaped = release(block.replaceAll(TILDE, "\\~"));
  const [asBare, asEscaped] = [bare, escaped].map((text) => reader.renderInline(text, { isTag: isEditorTag }));
  return asBare === asEscaped ? block.replace(FENCE, "$1$2\\~").replaceAll(TILDE, "~") : block.replaceAll(TILDE, "\\~");
}
