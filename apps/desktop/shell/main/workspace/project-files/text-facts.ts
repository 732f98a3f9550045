import { statSync } from "node:fs";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { chapterHeading, frontmatterOrder } from "@tessary/shared-contracts";
import { mapInTurns } from "../../ground/in-turns";
import { LONG_FILE_BYTES, readSharedFile } from "../../ground/text-thread/shared-text";
import type { TextJob } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { stateOf } from "../folder-watching/watch-tree";

/** What lists and counts need of a text. */
export interface TextFacts {
  title?: string;
  order: number | null;
  /** Characters without white space; absent for a file without content. */
  wordCount?: number;
}

export type KnownTexts = ReturnType<typeof createKnownTexts>;

/** Reads every text once, and again only when its file has another size or time. */
export function createKnownTexts(textThreads: Pick<TextThreads, "run">) {
  const known = new Map<string, { state: string; facts: TextFacts }>();
  const remember = (file: string, state: string, facts: TextFacts): TextFacts => {
    known.set(file, { state, facts });
    return facts;
  };

  const readFacts = (file: string): TextFacts | "long" | undefined => {
    try {
      const stats = statSync(file);
      const state = stateOf(stats);
      const before = known.get(file);
      if (before?.state === state) return before.facts;
      if (stats.size > LONG_FILE_BYTES) return "long";
      return remember(file, state, factsOf(decodeFileToUtf8(readRegularFileSync(file))));
    } catch {
      // Deleted or locked since the folder was listed: the others are still told of.
      return undefined;
    }
  };

  const readLongFacts = async (file: string): Promise<TextFacts | undefined> => {
    try {
      const state = stateOf(statSync(file));
      return remember(file, state, await textThreads.run(textFactsJob, await readSharedFile(file)));
    } catch {
      return undefined;
    }
  };

  return {
    /** In the order of `files`; nothing for one that cannot be read. */
    async read(files: readonly string[]): Promise<(TextFacts | undefined)[]> {
      const found = await mapInTurns(files, (file) => ({ file, facts: readFacts(file) }));
      const read: (TextFacts | undefined)[] = [];
      for (const { file, facts } of found) read.push(facts === "long" ? await readLongFacts(file) : facts);
      return read;
    },

    forgetAllBut(files: readonly string[]): void {
      if (known.size <= files.length) return;
      const current = new Set(files);
      for (const file of known.keys()) if (!current.has(file)) known.delete(file);
    },
  };
}

export function factsOf(text: string): TextFacts {
  if (text === "") return { order: null };
  return { title: chapterHeading(text), order: frontmatterOrder(text), wordCount: text.replace(/\s+/g, "").length };
}

export const textFactsJob: TextJob<Uint8Array, TextFacts> = {
  name: "text facts",
  *answers(bytes) {
    yield factsOf(decodeFileToUtf8(bytes));
  },
};
