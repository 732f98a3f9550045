import { createHash } from "node:crypto";
import { mkdirSync, type Stats, statSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { EncodedDocument } from "./encode-for-page";
import { fileState } from "./recent-documents";

/** A long document as a page gets it. */
export interface PlanForPage {
  file: string;
  /** Of the file that it was read from, with the time of its last change: see `planState`. */
  state: string;
  document: EncodedDocument;
}

export type PlanForNextStart = ReturnType<typeof createPlanForNextStart>;

/**
 * Keeps the long plan that was open last as a page gets it: to read it anew takes seconds, in which the author would wait
 * for the chapters. `program` is the built file that reads plans; what another build has kept does not count.
 */
export function createPlanForNextStart(place: string, program: string) {
  /** Says in one that these are the lines, all of them, of just this plan. */
  const sealOf = (file: string, state: string, lines: readonly Uint8Array[]): string => {
    const builtAt = statSync(program, { throwIfNoEntry: false })?.mtimeMs;
    const hash = createHash("sha256").update(JSON.stringify([builtAt, file, state]));
    for (const line of lines) hash.update(line).update("\n");
    return hash.digest("hex");
  };
  let isFirst = true;
  let keptState: string | undefined;

  return {
    /** For the first who asks after the start, and only while the file is what it was. */
    async find(file: string, state: string): Promise<PlanForPage | undefined> {
      if (!isFirst) return undefined;
      isFirst = false;
      const kept = await readFile(place).catch(() => undefined);
      const [seal, ...lines] = kept ? linesOf(kept) : [];
      if (!seal || seal.toString() !== sealOf(file, state, lines)) return undefined;
      keptState = state;
      return { file, state, document: documentIn(lines) };
    },

    /** Written in one go, since the program is about to end. Half a file is as good as none. */
    keep({ file, state, document }: PlanForPage): void {
      if (state === keptState) return;
      mkdirSync(dirname(place), { recursive: true });
      const lines = linesWith(document);
      const text = [Buffer.from(sealOf(file, state, lines)), ...lines].flatMap((line) => [line, BREAK]);
      writeFileSync(place, Buffer.concat(text), { mode: 0o600 });
      keptState = state;
    },
  };
}

/** Programs that copy a file over another give it any time of writing, but not the time of its last change. */
export const planState = (stats: Stats): string => `${fileState(stats)} ${stats.ctimeMs}`;

const BREAK = Buffer.from("\n");

function linesOf(text: Buffer): Buffer[] {
  const lines: Buffer[] = [];
  for (let from = 0, end = text.indexOf(BREAK); end !== -1; from = end + 1, end = text.indexOf(BREAK, from)) {
    lines.push(text.subarray(from, end));
  }
  return lines;
}

/** How many lines follow for each of its members. The rest of the document has all that are left. */
interface Contents {
  chapters: number;
  ahead: { place: readonly string[]; items: number }[];
}

/** No part of an encoded document holds a line break. */
function linesWith({ chapters, ahead, parts }: EncodedDocument): Uint8Array[] {
  const contents: Contents = {
    chapters: chapters.length,
    ahead: ahead.map(({ place, items }) => ({ place, items: items.length })),
  };
  return [Buffer.from(JSON.stringify(contents)), ...chapters, ...ahead.flatMap(({ items }) => items), ...parts];
}

function documentIn([first, ...lines]: Buffer[]): EncodedDocument {
  const contents: Contents = JSON.parse(String(first));
  const chapters = lines.splice(0, contents.chapters);
  const ahead = contents.ahead.map(({ place, items }) => ({ place, items: lines.splice(0, items) }));
  return { chapters, ahead, parts: lines };
}
