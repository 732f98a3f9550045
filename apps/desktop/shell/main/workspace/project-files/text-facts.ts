import { statSync } from "node:fs";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { chapterHeading, frontmatterOrder } from "@tessary/shared-contracts";
import { mapInTurns } from "../../ground/in-turns";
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
export function createKnownTexts() {
  const known = new Map<string, { state: string; facts: TextFacts }>();

  const readFacts = (file: string): TextFacts | undefined => {
    try {
      const state = stateOf(statSync(file));
      const before = known.get(file);
      if (before?.state === state) return before.facts;
      const facts = factsOf(decodeFileToUtf8(readRegularFileSync(file)));
      known.set(file, { state, facts });
      return facts;
    } catch {
      // Deleted or locked since the folder was listed: the others are still told of.
      return undefined;
    }
  };

  return {
    /** In the order of `files`; nothing for one that cannot be read. */
    read: (files: readonly string[]): Promise<(TextFacts | undefined)[]> => mapInTurns(files, readFacts),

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
