import { withoutByteOrderMark } from "../text/byte-order-mark";

/** What the system writes above the prose of a setting document. */
export interface SettingFrontMatter {
  id?: string;
  type?: string;
  tags?: readonly string[];
  linked_entities?: readonly string[];
  source: string;
}

/** The keys that an edit may change; `id` and `source` are given once, at the document's birth. */
export type SettingMetaChange = Pick<SettingFrontMatter, "type" | "tags" | "linked_entities">;

/** Four stretches that together are the whole text, so that one can be changed and the others stay as they are. */
export interface SettingMdParts {
  /** Up to and including the line break after the first "---". */
  opening: string;
  /** Whole lines, each with its line break. */
  yaml: string;
  /** The second "---" and the line break after it. */
  closing: string;
  body: string;
}

/** Some editors quote the keys. One that is not recognised would stand there twice and make the whole unreadable. */
const TOP_LEVEL_KEY = /^(["']?)([A-Za-z_][\w-]*)\1 *:/;
/** What belongs to the key above it: anything indented, and list items that were left unindented. */
const VALUE_LINE = /^(?:\s+\S|-(?:\s|$))/;
const BLANK_OR_COMMENT = /^(?:#|\s*$)/;

export function renderSettingMdDoc(fm: SettingFrontMatter, body: string): string {
  const { id, type, tags, linked_entities, source } = fm;
  return fencedLines(frontMatterLines({ id, type, tags, linked_entities, source }).values()) + body;
}

/** Replaces or adds keys and leaves every other line, written by hand as it may be, alone. */
export function updateFrontmatter(content: string, action: SettingMetaChange): string {
  const { type, tags, linked_entities } = action;
  const replacements = frontMatterLines({ type, tags, linked_entities });
  if (replacements.size === 0) return content;

  const text = withoutByteOrderMark(content);
  const parts = splitSettingMd(text);
  if (!parts) return fencedLines(replacements.values()) + text;

  const lineBreak = parts.opening.endsWith("\r\n") ? "\r\n" : "\n";
  const lines = replaceKeys(parts.yaml.split(/\r?\n/).slice(0, -1), replacements);
  return parts.opening + lines.map((line) => line + lineBreak).join("") + parts.closing + parts.body;
}

/** Nothing for a text that does not open with a closed front matter. Expects no byte order mark. */
export function splitSettingMd(text: string): SettingMdParts | undefined {
  const opening = /^\s*---\r?\n/.exec(text)?.[0];
  if (opening === undefined) return undefined;
  const lastBreak = text.indexOf("\n---", opening.length - 1);
  if (lastBreak === -1) return undefined;
  const fence = lastBreak + 1;
  const closing = /^---(?:\r?\n)?/.exec(text.slice(fence, fence + 5))?.[0] ?? "";
  return {
    opening,
    yaml: text.slice(opening.length, fence),
    closing,
    body: text.slice(fence + closing.length),
  };
}

function replaceKeys(lines: readonly string[], replacements: ReadonlyMap<string, string>): string[] {
  const missing = new Map(replacements);
  const kept: string[] = [];
  let insideReplacedKey = false;
  for (const line of lines) {
    if (BLANK_OR_COMMENT.test(line)) {
      kept.push(line);
      continue;
    }
    if (insideReplacedKey && VALUE_LINE.test(line)) continue;
    const key = TOP_LEVEL_KEY.exec(line)?.[2] ?? "";
    const replacement = missing.get(key);
    insideReplacedKey = replacements.has(key);
    if (!insideReplacedKey) kept.push(line);
    if (replacement !== undefined) kept.push(replacement);
    missing.delete(key);
  }
  return [...kept, ...missing.values()];
}

function fencedLines(lines: Iterable<string>): string {
  return ["---", ...lines, "---", ""].join("\n");
}

/** One line for each key that has a value, under its key and in the order given. An empty list is a value. */
function frontMatterLines(values: Record<string, string | readonly string[] | undefined>): Map<string, string> {
  const lines = new Map<string, string>();
  for (const [key, value] of Object.entries(values)) {
    if (value === undefined) continue;
    const written = typeof value === "string" ? quoted(value) : `[${value.map(quoted).join(", ")}]`;
    lines.set(key, `${key}: ${written}`);
  }
  return lines;
}

/** A line break inside the quotes would end the line and with it the readable front matter. */
function quoted(value: string): string {
  return `'${value.replace(/\r\n?|\n/g, " ").replaceAll("'", "''")}'`;
}
