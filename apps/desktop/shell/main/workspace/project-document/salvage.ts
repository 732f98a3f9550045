import { isRecord } from "@tessary/shared-contracts";
import { parseEvents, YAMLException } from "js-yaml";
import { readYaml } from "./yaml-text";

/**
 * What can still be read of a damaged document: its longest run of lines from the top that gives a mapping.
 *
 * Reading a long document takes half a second, so it is read whole only where it probably ends well. The places in
 * between are tried on the last entry alone.
 */
export function salvageYamlPrefix(text: string): Record<string, unknown> | undefined {
  const lines = text.split("\n");
  let count = lines.length;
  while (count > 0) {
    const prefix = lines.slice(0, count).join("\n");
    try {
      const value = readYaml(prefix);
      return isRecord(value) ? value : undefined;
    } catch (error) {
      count = lastWholeEntry(lines, Math.min(count - 1, lineOfFault(error, prefix)));
    }
  }
  return undefined;
}

/** How many lines stand before the one that the reader stumbled over. No run of lines that includes it can be read. */
function lineOfFault(error: unknown, text: string): number {
  const position = error instanceof YAMLException ? error.mark?.position : undefined;
  // Without a position the text holds a second document, which begins behind a separator.
  const end = position ?? Math.max(text.lastIndexOf("\n---"), text.lastIndexOf("\n...")) + 1;
  return text.slice(0, end).split("\n").length - 1;
}

/** The largest number of lines, up to `count`, behind which no quoted text, bracket or half a line is left open. */
function lastWholeEntry(lines: readonly string[], count: number): number {
  let end = count;
  while (end > 0) {
    const { parents, start } = findLastEntry(lines, end);
    while (end > start) {
      const fault = faultOf([...parents, ...lines.slice(start, end)]);
      if (fault === undefined) return end;
      end = beforeOpening(lines, end, fault);
    }
  }
  return 0;
}

/** What the reader says of a text that ends too early, and the marks that open what is missing its end. */
const OPENING_MARKS: readonly [fault: string, marks: RegExp][] = [
  ["end of the stream within a double quoted scalar", /"/],
  ["end of the stream within a single quoted scalar", /'/],
  ["end of the stream within a flow collection", /[[{]/],
];

/** The next number of lines worth trying: what is open at the end began at the last such mark, or further up. */
function beforeOpening(lines: readonly string[], end: number, fault: string): number {
  const marks = OPENING_MARKS.find(([message]) => fault.includes(message))?.[1];
  let at = end - 1;
  while (marks && at > 0 && !marks.test(lines[at] ?? "")) at--;
  return at;
}

/**
 * The entry that the lines up to `end` finish with, and the lines that it is nested in. Only lines that open a block and
 * hold nothing else are parents: what else they held before the entry was whole, so it can be left out.
 */
function findLastEntry(lines: readonly string[], end: number): { parents: string[]; start: number } {
  const outward: { at: number; line: string }[] = [];
  let indentation = Number.POSITIVE_INFINITY;
  for (let at = end - 1; at >= 0 && indentation > 0; at--) {
    const line = lines[at] ?? "";
    const own = line.search(/\S/);
    if (own === -1 || own >= indentation || line[own] === "#") continue;
    indentation = own;
    outward.push({ at, line });
  }
  const nesting = outward.reverse();
  const opensBlock = ({ line }: { line: string }) => /^\s*[\w-]+:\s*$/.test(line);
  const depth = nesting.findIndex((entry, level) => !opensBlock(entry) || level === nesting.length - 1);
  return { parents: nesting.slice(0, depth).map(({ line }) => line), start: nesting[depth]?.at ?? 0 };
}

function faultOf(lines: readonly string[]): string | undefined {
  try {
    parseEvents(lines.join("\n"), {});
    return undefined;
  } catch (error) {
    return String(error);
  }
}
