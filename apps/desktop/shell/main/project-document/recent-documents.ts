import type { Stats } from "node:fs";
import type { ProjectDocument } from "@tessary/shared-contracts";

/** Together the files of the documents that are kept; in memory a document takes a few times its file. */
const KEPT_BYTES = 128 * 1024 * 1024;

interface KnownDocument {
  document: ProjectDocument;
  size: number;
  fileState: string;
}

/**
 * Checked documents by file, as long as the file stays as it is: reading a long novel's document takes seconds. They are
 * shared by everyone who loads them, so they are frozen through and through.
 */
export function createRecentDocuments() {
  const known = new Map<string, KnownDocument>();

  return {
    get(file: string, stats: Stats): ProjectDocument | undefined {
      const entry = known.get(file);
      if (entry?.fileState !== fileState(stats)) return undefined;
      known.delete(file);
      known.set(file, entry);
      return entry.document;
    },

    put(file: string, stats: Stats, document: ProjectDocument): ProjectDocument {
      known.delete(file);
      known.set(file, { document: freeze(document), size: stats.size, fileState: fileState(stats) });
      let bytes = [...known.values()].reduce((sum, { size }) => sum + size, 0);
      for (const [oldest, { size }] of known) {
        if (bytes <= KEPT_BYTES) break;
        known.delete(oldest);
        bytes -= size;
      }
      return document;
    },
  };
}

/** Every save of ours makes a new file, so even two saves within one tick of the clock differ. */
function fileState({ size, mtimeMs, ino }: Stats): string {
  return `${size} ${mtimeMs} ${ino}`;
}

function freeze<Value>(value: Value): Value {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const item of Object.values(value)) freeze(item);
  }
  return value;
}
