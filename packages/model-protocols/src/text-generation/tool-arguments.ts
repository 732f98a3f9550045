import { parseJson, recordOf } from "@tessary/shared-contracts";

/** No tool takes more, and whoever reads a conversation with such a call again would choke on it. */
const MOST_CHARACTERS = 1_000_000;
const MOST_LEVELS = 100;

/**
 * The object that a model wrote as the arguments of a tool call. Some models wrap it into a text, others write several
 * objects in a row, the last of which is what they mean. What is no object reads as the empty one: providers refuse a
 * history with anything else. So does what is too large.
 */
export function parseToolArguments(text: string): Record<string, unknown> {
  if (areOversized(text)) return {};
  const value = parseJson(text);
  if (typeof value === "string") return parseToolArguments(value);
  return recordOf(value) ?? recordOf(parseJson(lastCompleteObject(text))) ?? {};
}

export function areOversized(text: string): boolean {
  if (text.length > MOST_CHARACTERS) return true;
  let level = 0;
  let isInText = false;
  for (let at = 0; at < text.length && level <= MOST_LEVELS; at++) {
    const character = text[at];
    if (character === '"') isInText = !isInText;
    else if (character === "\\") at++;
    else if (!isInText && (character === "{" || character === "[")) level++;
    else if (!isInText && (character === "}" || character === "]")) level--;
  }
  return level > MOST_LEVELS;
}

/** The last object that opens outside of any other and is closed. */
function lastCompleteObject(text: string): string {
  let found = "";
  let start = 0;
  let depth = 0;
  let isInText = false;
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (isInText) {
      if (character === "\\") at++;
      else if (character === '"') isInText = false;
    } else if (character === '"') isInText = depth > 0;
    else if (character === "{" && depth++ === 0) start = at;
    else if (character === "}" && depth > 0 && --depth === 0) found = text.slice(start, at + 1);
  }
  return found;
}
