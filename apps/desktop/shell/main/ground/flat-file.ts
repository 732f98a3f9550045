import { mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFileSync, decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  type FlatQuoted,
  type FlatScalar,
  parseFlatYaml,
  stringifyFlatYaml,
  textUnlessBlank,
} from "@tessary/shared-contracts";

/** A configuration file as it was read: one scalar a key. */
export type FlatLines = ReadonlyMap<string, FlatScalar>;
/** A configuration file to write, in the order of its lines. */
export type NewFlatLines = Map<string, FlatScalar | FlatQuoted>;

/** Says what was dropped from a file that somebody edited by hand, and where it stood. */
export type WarnOfLine = (place: Record<string, unknown>, message: string) => void;

/** Only reading can fail: every text is a flat file. */
export function readFlatFile(path: string): FlatLines {
  return parseFlatYaml(decodeFileToUtf8(readFileSync(path)));
}

export function writeFlatFile(path: string, lines: NewFlatLines): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, stringifyFlatYaml(lines));
}

/** The text under a key, unless it is blank or no text. */
export function givenText(lines: FlatLines, key: string): string | undefined {
  return textUnlessBlank(lines.get(key));
}

/** Also where somebody put the word in quotes. */
export function isTrue(lines: FlatLines, key: string): boolean {
  const value = lines.get(key);
  return value === true || value === "true";
}

/** The format has no notes behind a value: one would count as part of it. */
export const hasTrailingComment = (value: string): boolean => /\s#/.test(value);
