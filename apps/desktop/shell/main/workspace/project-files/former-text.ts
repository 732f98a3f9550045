import { createHash } from "node:crypto";
import { lstatSync } from "node:fs";
import { decodeFileToUtf8, decodeWithLineEnds, readRegularFileSync } from "@tessary/desktop-agent";
import { stateOf } from "../folder-watching/watch-tree";

const LINE_END = /\r\n|\r|\n/;
const BYTE_ORDER_MARK = "\uFEFF";

export interface FormerFile {
  bytes: Uint8Array;
  /** Undefined while there is no such file. */
  state: string | undefined;
}

/** A missing file is an empty one. */
export function readFormerFile(path: string): FormerFile {
  // Looked at before it is read: what is written in between shows in the state.
  const state = stateOfFile(path);
  return { state, bytes: state === undefined ? new Uint8Array() : readRegularFileSync(path) };
}

export function stateOfFile(path: string): string | undefined {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  return stats && stateOf(stats);
}

/** Whether the file holds the text with this fingerprint, or has got the new one already. */
export function holdsOneOf(bytes: Uint8Array, fingerprint: string, newText: string): boolean {
  const held = decodeFileToUtf8(bytes);
  return createHash("sha256").update(held).digest("hex") === fingerprint || held === newText;
}

/**
 * A text as it is to be written over a file. Pages know neither byte-order marks nor line ends but the line feed: lines
 * that stay keep the end they have, and new ones get the file's most frequent one.
 */
export function inFormOf(former: Uint8Array, text: string): string {
  const mark = Buffer.from(former.subarray(0, 3)).toString("hex") === "efbbbf" ? BYTE_ORDER_MARK : "";
  const formerText = decodeWithLineEnds(former);
  return formerText.includes("\r") ? mark + withLineEndsOf(formerText, text) : mark + text;
}

function withLineEndsOf(formerText: string, text: string): string {
  const ends = formerText.match(new RegExp(LINE_END, "g")) ?? [];
  const before = formerText.split(LINE_END);
  const after = text.split("\n");
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;

  const usual = mostFrequent(ends);
  const shift = before.length - after.length;
  return after
    .map((line, at) => {
      if (at === after.length - 1) return line;
      const end = at < head ? ends[at] : at >= after.length - tail ? ends[at + shift] : undefined;
      return line + (end ?? usual);
    })
    .join("");
}

function mostFrequent(ends: readonly string[]): string {
  const count = (end: string) => ends.filter((other) => other === end).length;
  return ["\r\n", "\n", "\r"].reduce((usual, end) => (count(end) > count(usual) ? end : usual));
}
