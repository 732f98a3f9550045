import { type Stats, statSync } from "node:fs";
import type { Logger } from "../../ground/logging/process-logger";
import { TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { readAside } from "./read-aside";
import type { DocumentReading } from "./read-document";
import { fileState, type RecentDocuments } from "./recent-documents";

/** A shorter document is read in place within a moment. */
const LONG_DOCUMENT_BYTES = 512 * 1024;

/** Reads long documents before they are loaded, so that the load, which everything else waits for, takes no time. */
export function createReadAhead(recent: RecentDocuments, textThreads: TextThreads, log: Logger) {
  const underWay = new Map<string, Promise<void>>();
  /** These are for the load to put right, which is due next. */
  const damaged = new Map<string, { state: string; reading: DocumentReading | undefined }>();

  const read = async (file: string): Promise<void> => {
    try {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats || stats.size < LONG_DOCUMENT_BYTES || recent.get(file, stats)) return;
      const state = fileState(stats);
      if (damaged.get(file)?.state === state) return;
      const readFile = () => readAside(textThreads, file);
      // Once more before the text is blamed: a computer that slept in between seems to have taken hours for it.
      const reading = await readFile().catch(readFile).catch(refusalOfTooLong);
      if (fileState(statSync(file)) !== state) return;
      if (reading && "document" in reading && reading.damage === undefined)
        recent.put(file, stats, reading.document, reading.unknownParts);
      else damaged.set(file, { state, reading });
    } catch (err) {
      log.warn({ file, err }, "project document could not be read ahead");
    }
  };

  const findDamaged = (file: string, stats: Stats): DocumentReading | undefined => {
    const known = damaged.get(file);
    return known?.state === fileState(stats) ? known.reading : undefined;
  };

  return {
    /** Never fails: what could not be read ahead is read by the load. */
    readAhead(file: string): Promise<void> {
      const work = underWay.get(file) ?? read(file).finally(() => underWay.delete(file));
      underWay.set(file, work);
      return work;
    },

    findDamaged,

    takeDamaged(file: string, stats: Stats): DocumentReading | undefined {
      const reading = findDamaged(file, stats);
      damaged.delete(file);
      return reading;
    },
  };
}

/** Such a text was made to do harm. To read it in place would take the whole application down. */
function refusalOfTooLong(error: unknown): DocumentReading {
  if (error instanceof TextLimitError) return { refusal: error.message, isReadable: false };
  throw error;
}
