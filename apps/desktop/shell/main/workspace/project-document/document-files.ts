import { type Stats, statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { type ProjectDocument, saysTheSame } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import { isShortened, keepFormerText } from "../local-history/local-history";
import { writeDocument } from "./checked-document";
import type { PlanForNextStart } from "./plan-for-next-start";
import { createReadAhead } from "./read-ahead";
import { isSound, readDocumentFile, type SoundReading } from "./read-document";
import { createRecentDocuments, fileState } from "./recent-documents";
import type { ReplacedPlans } from "./replaced-plans";

interface DocumentFilesNeeds {
  replacedPlans: ReplacedPlans;
  arrivingFiles: ArrivingFiles;
  planForNextStart: PlanForNextStart;
  textThreads: TextThreads;
  log: Logger;
}

export type DocumentFiles = ReturnType<typeof createDocumentFiles>;

/** What is known of the documents' files, and whether another program is still writing one. */
export function createDocumentFiles(needs: DocumentFilesNeeds) {
  const { replacedPlans, arrivingFiles, planForNextStart, textThreads, log } = needs;
  const recent = createRecentDocuments();
  /** By file, how another program left it since this start. */
  const broughtByOthers = new Map<string, string>();

  const remember = (file: string, stats: Stats, { document, unknownParts }: SoundReading): ProjectDocument => {
    arrivingFiles.noteWhole(file, stats);
    return recent.put(file, stats, document, unknownParts);
  };

  /** The document as another program, or another start of this one, has left it. */
  const takeOver = (file: string, stats: Stats, reading: SoundReading): ProjectDocument => {
    const former = recent.last(file);
    if (!former) replacedPlans.keep(file, reading.document);
    if (former && !saysTheSame(former.document, reading.document)) {
      // What the author planned here, now or at an earlier start, need not be in what a program for synchronising brings.
      const isOnlyCopy = broughtByOthers.get(file) !== former.state;
      if (isOnlyCopy || isShortened(former.size, stats.size)) {
        keepFormerText(dirname(file), file, () => writeDocument(former.document));
      }
      broughtByOthers.set(file, fileState(stats));
    }
    return remember(file, stats, reading);
  };

  const ahead = createReadAhead({ recent, takeOver, arrivingFiles, planForNextStart, textThreads, log });

  /** Whether another program is still writing the file. Until it has ended, the document is what it was before. */
  const isArriving = (file: string, stats: Stats | undefined): boolean =>
    recent.last(file) !== undefined &&
    arrivingFiles.isArriving(file, stats, () => {
      if (!stats || recent.get(file, stats)) return false;
      try {
        const reading = ahead.findDamaged(file, stats) ?? readDocumentFile(file);
        if (isSound(reading)) takeOver(file, stats, reading);
        else ahead.keepDamaged(file, stats, reading);
        return !isSound(reading);
      } catch {
        // The other program may hold it as long as it writes.
        return true;
      }
    });

  /** Opened while it is being copied, a plan would be taken for its first half, and the rest go into a replaced file. */
  const isCutOff = (file: string, stats: Stats | undefined): boolean => {
    try {
      return stats?.isFile() === true && arrivingFiles.isCutOff(file, stats);
    } catch {
      // Whoever reads it says why it cannot be read.
      return false;
    }
  };

  return {
    recent,
    ahead,
    remember,
    takeOver,
    isArriving,
    isCutOff,

    /** Reads the file once it is there as a whole. */
    whenWhole(path: string, read: (file: string) => Promise<void>): Promise<void> {
      const file = resolve(path);
      return arrivingFiles.untilWhole(async () => {
        if (isCutOff(file, statSync(file, { throwIfNoEntry: false }))) return false;
        await read(file);
        return !isArriving(file, statSync(file, { throwIfNoEntry: false }));
      });
    },
  };
}
