import { dump } from "js-yaml";

export { readYaml } from "@tessary/desktop-agent";

/** Texts that stand in YAML as they are. Others may too: the library decides about them, which takes longer. */
const PLAIN_TEXT = /^[^\s\p{C}\0-@[-`{-~][^\s\p{C}:#]*(?: [^\s\p{C}:#]+)*$/u;
/** Without quotes these would be no texts, in one version of YAML or another. */
const OTHER_VALUE = /^(?:null|true|false|yes|no|on|off|y|n)$/i;
const LONGEST_PLAIN_KEY = 1000;

/**
 * Writes records and lists as the YAML library does, in a fraction of its time: the plan of a long novel has half a
 * million values. Long texts stay on one line, so that versions of a file differ only where the author changed something.
 */
export function writeYaml(value: object): string {
  return `${writeCollection(value, "\n")}\n`;
}

/** `lineBreak` includes the indentation of the lines that follow. */
function writeCollection(value: object, lineBreak: string): string {
  if (Array.isArray(value)) return value.map((item) => writeListItem(item, lineBreak)).join(lineBreak) || "[]";
  const present = Object.entries(value).filter(([, item]) => item !== undefined);
  return present.map(([key, item]) => writePair(key, item, lineBreak)).join(lineBreak) || "{}";
}

function writeListItem(item: unknown, lineBreak: string): string {
  if (typeof item === "object" && item !== null) return `- ${writeCollection(item, `${lineBreak}  `)}`;
  return isPlain(item) ? `- ${item}` : writeByLibrary([item], lineBreak);
}

function writePair(key: string, item: unknown, lineBreak: string): string {
  if (!isPlain(key) || key.length > LONGEST_PLAIN_KEY) return writeByLibrary({ [key]: item }, lineBreak);
  if (typeof item === "object" && item !== null) {
    const text = writeCollection(item, `${lineBreak}  `);
    return text === "[]" || text === "{}" ? `${key}: ${text}` : `${key}:${lineBreak}  ${text}`;
  }
  return isPlain(item) ? `${key}: ${item}` : writeByLibrary({ [key]: item }, lineBreak);
}

function isPlain(value: unknown): boolean {
  if (typeof value === "string") return PLAIN_TEXT.test(value) && !OTHER_VALUE.test(value);
  return typeof value === "boolean" || (Number.isSafeInteger(value) && !Object.is(value, -0));
}

function writeByLibrary(value: object, lineBreak: string): string {
  const text = dump(value, { lineWidth: -1, noRefs: true });
  // After blank lines at its end, the library closes a text with three points: nothing could follow them in the file.
  return text.replace(/\n(?:\.\.\.\n)?$/, "").replace(/\n(?!\n|$)/g, lineBreak);
}
