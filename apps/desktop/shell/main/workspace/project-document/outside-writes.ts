import { type Stats, statSync } from "node:fs";
import { fileState } from "./recent-documents";

/** Tells of each document's file whether another program has written it. */
export function createOutsideWrites() {
  /** By file, how this application left it last, and how another program did. */
  const own = new Map<string, string>();
  const outside = new Map<string, string>();

  const noteSeen = (file: string, stats: Stats): void => {
    const state = fileState(stats);
    if (own.get(file) !== state) outside.set(file, state);
  };

  return {
    noteOwn: (file: string, stats: Stats): void => void own.set(file, fileState(stats)),
    noteSeen,

    /** Another value each time that another program has written the file. */
    last(file: string): string | undefined {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (stats) noteSeen(file, stats);
      return outside.get(file);
    },
  };
}
