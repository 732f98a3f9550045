import type { Stats } from "node:fs";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { seal } from "./checked-document";

/** Together the files of the documents that are kept; in memory a document takes a few times its file. */
const KEPT_BYTES = 128 * 1024 * 1024;

interface KnownDocument {
  document: ProjectDocument;
  size: number;
  state: string;
  unknownParts: readonly string[];
}

export type RecentDocuments = ReturnType<typeof createRecentDocuments>;

/** Checked documents by file, as long as the file stays as it is: reading a long novel's document takes seconds. */
export function createRecentDocuments() {
  const known = new Map<string, KnownDocument>();

  return {
    /** What such a file held when it was last read or written, whatever has become of it. */
    last: (file: string): Pick<KnownDocument, "document" | "size" | "state"> | undefined => known.get(file),

    /** The folder's next document has nothing to do with the former one. */
    forget: (file: string): void => void known.delete(file),

    get(file: string, stats: Stats): ProjectDocument | undefined {
      const entry = known.get(file);
      if (entry?.state !== fileState(stats)) return undefined;
      known.delete(file);
      known.set(file, entry);
      return entry.document;
    },

    /** What the file holds and the document does not, since only other versions know it. */
    unknownPartsOf: (file: string): readonly string[] => known.get(file)?.unknownParts ?? [],

    put(file: string, stats: Stats, document: ProjectDocument, unknownParts: readonly string[] = []): ProjectDocument {
      known.delete(file);
      known.set(file, { document: seal(document), size: stats.size, state: fileState(stats), unknownParts });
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
export function fileState({ size, mtimeMs, ino }: Stats): string {
  return `${size} ${mtimeMs} ${ino}`;
}
