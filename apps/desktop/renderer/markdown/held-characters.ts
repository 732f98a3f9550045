/**
 * The converter drops white space, and whether a bracket needs its backslash shows only in the finished text. Until
 * then these characters travel as others, which Unicode reserves for such use and no text contains.
 */
const HELD = " \n\t\u3000\u00A0[]<&~";
const FIRST = 0xfdd0;

const held = (character: string) => String.fromCharCode(FIRST + HELD.indexOf(character));

export const BLANK = held(" ");
export const LINE_END = held("\n");
export const TAB = held("\t");
export const OPEN = held("[");
export const CLOSE = held("]");
export const LESS_THAN = held("<");
export const AMPERSAND = held("&");
export const TILDE = held("~");

/** Stands for a paragraph without text. */
export const EMPTY_PARAGRAPH = String.fromCharCode(FIRST + HELD.length);

/** Stands for the end of a block, where several are converted together. */
export const BLOCK_END = String.fromCharCode(FIRST + HELD.length + 1);

/** Stands for paragraphs that mean nothing in Markdown, while the others are read. */
export const PLAIN_PARAGRAPHS = String.fromCharCode(FIRST + HELD.length + 2);

/** All held white space, for use in a character class. */
export const HELD_SPACE = "\uFDD0-\uFDD4";

export const holdWhiteSpace = (text: string): string => text.replace(/[ \n\t\u3000\u00A0]/g, held);

/** Puts the characters back, all but `kept`. */
export const release = (text: string, kept?: string): string =>
  text.replace(/[\uFDD0-\uFDD9]/g, (character) =>
    character === kept ? character : HELD.charAt(character.charCodeAt(0) - FIRST),
  );
