import { dump } from "js-yaml";

export { readYaml } from "@tessary/desktop-agent";

/** Texts that stand in YAML as they are. Others may too: the library decides about them, which takes longer. */
const PLAIN_TEXT = /^[^\s\p{C}\0-@[-`{-~][^\s\p{C}:#]*(?: [^\s\p{C}:#]+)*$/u;
/** Without quotes these would be no texts, in one version of YAML or another. */
const OTHER_VALUE = /^(?:null|true|false|yes|no|on|off|y|n)$/i;
const PLAIN_NUMBER = /^-?\d+(?:\.\d+)?$/;
const LONGEST_PLAIN_KEY = 1000;
/** In characters. Millions of small texts that are kept until the end would cost more than all the rest. */
const CHUNK_LENGTH = 10_000;

export function writeYaml(value: object): string {
  return encodeYaml(value).toString();
}

/**
 * Writes a record in UTF-8 as the YAML library does, in a small part of its time: the scene graph of a long novel has half
 * a million values. Long texts stay on one line, so that versions of a file differ only where the author changed something.
 */
export function encodeYaml(value: object): Buffer {
  const chunks: Buffer[] = [];
  let text = plainText(value) ?? "";
  writeEntries(value, "\n", (more) => {
    text += more;
    if (text.length < CHUNK_LENGTH) return;
    chunks.push(Buffer.from(text));
    text = "";
  });
  return Buffer.concat([...chunks, Buffer.from(`${text}\n`)]);
}

/** One entry of a longer record or list, with the line break before it. */
export function encodeEntry(entry: object, lineBreak: string): Buffer {
  let text = lineBreak;
  writeEntries(entry, lineBreak, (more) => {
    text += more;
  });
  return Buffer.from(text);
}

/** The first entry stands on the line that has begun already. `lineBreak` includes the indentation of the next ones. */
function writeEntries(value: object, lineBreak: string, write: (text: string) => void): void {
  const isList = Array.isArray(value);
  const innerBreak = `${lineBreak}  `;
  let before = "";
  for (const [key, item] of Object.entries(value)) {
    if (item === undefined && !isList) continue;
    const isPlainKey = isList || (key.length <= LONGEST_PLAIN_KEY && plainText(key) !== undefined);
    const plain = isPlainKey ? plainText(item) : undefined;
    if (plain !== undefined) {
      write(`${before}${isList ? "-" : `${key}:`} ${plain}`);
    } else if (isPlainKey && isFilled(item)) {
      write(isList ? `${before}- ` : `${before}${key}:${innerBreak}`);
      writeEntries(item, innerBreak, write);
    } else {
      write(before + writeByLibrary(isList ? [item] : { [key]: item }, lineBreak));
    }
    before = lineBreak;
  }
}

function isFilled(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  return Array.isArray(value) ? value.length > 0 : Object.values(value).some((item) => item !== undefined);
}

/** Nothing for what takes lines of its own, and where the library has to decide. */
function plainText(value: unknown): string | undefined {
  switch (typeof value) {
    case "string":
      return PLAIN_TEXT.test(value) && !OTHER_VALUE.test(value) ? value : undefined;
    case "number":
      return PLAIN_NUMBER.test(String(value)) && !Object.is(value, -0) ? String(value) : undefined;
    case "boolean":
      return String(value);
    case "object":
      if (value === null) return "null";
      return isFilled(value) ? undefined : Array.isArray(value) ? "[]" : "{}";
  }
}

function writeByLibrary(value: object, lineBreak: string): string {
  const text = dump(value, { lineWidth: -1, noRefs: true });
  // After a text that ends in blank lines the library closes the document, and nothing could follow in the file.
  return text.replace(/\n(?:\.\.\.\n)?$/, "").replace(/\n(?!\n|$)/g, lineBreak);
}
