import { existsSync, type Stats } from "node:fs";
import { dirname } from "node:path";
import type { ProjectDocument, ProjectQuarantine } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { keepFormerText } from "../local-history/local-history";
import { seal, writeDocument } from "./checked-document";
import type { DocumentFiles } from "./document-files";
import type { Quarantine } from "./quarantine";
import type { DocumentReading } from "./read-document";
import type { ReplacedPlans } from "./replaced-plans";

export interface LoadedProject {
  /** Shared with everyone who loads it, and frozen: changes are made on a copy. */
  document: ProjectDocument | null;
  /** What happened to a file that could not be read as it was. */
  quarantined: ProjectQuarantine | null;
}

interface DamagedDocumentsNeeds {
  files: DocumentFiles;
  replacedPlans: ReplacedPlans;
  quarantine: Quarantine;
  log: Logger;
  replace(projectDir: string, document: ProjectDocument): void;
}

/** Puts in a damaged file's place the most that is left of its document, and keeps the file. */
export function createDamagedDocuments({ files, replacedPlans, quarantine, log, replace }: DamagedDocumentsNeeds) {
  /** No backup could be made of these: nothing may be written over them. */
  const onlyCopies = new Set<string>();

  const repair = (file: string, damaged: Stats, document: ProjectDocument) => {
    const projectDir = dirname(file);
    try {
      replace(projectDir, document);
    } catch (err) {
      // On a full or locked disk the author can still read on. The next save repairs the file.
      log.warn({ projectDir, err }, "damaged project document could not be replaced yet");
      files.remember(file, damaged, { document });
    }
  };

  const takeAway = (file: string, reading: DocumentReading): ProjectQuarantine => {
    const reason = reasonOf(reading);
    if ("isReadable" in reading && reading.isReadable) {
      console.warn("[loadProject] schema reject — quarantining", reason, file);
    }
    const backupPath = quarantine.backupCorruptFile(file);
    if (backupPath === null) onlyCopies.add(file);
    return { backupPath, reason, recovered: false };
  };

  return {
    /** `reading`: none of an empty file. */
    putRight(file: string, stats: Stats, reading: DocumentReading | undefined): LoadedProject {
      const rest = reading && "document" in reading ? seal(reading.document) : undefined;
      const former = files.recent.last(file)?.document ?? replacedPlans.read(file, stats, rest);
      // The beginning of a file that never arrived as a whole says less than what the author had. A merge may do so too.
      const isMerged = reading && "document" in reading && reading.isMerged;
      const document = former && (!rest || (!isMerged && saysLess(rest, former))) ? former : rest;
      const reason = reading ? reasonOf(reading) : "The file is empty";
      if (!document) return { document: null, quarantined: reading ? takeAway(file, reading) : null };

      if (!former) replacedPlans.keep(file, document);
      else if (document !== former) keepFormerText(dirname(file), file, () => writeDocument(former));
      // The damaged file is replaced at once. Were it only taken away, whoever loads next would begin an empty project.
      const backupPath = quarantine.copyCorruptFile(file);
      if (backupPath === null) onlyCopies.add(file);
      else repair(file, stats, document);
      return { document, quarantined: { backupPath, reason, recovered: true } };
    },

    /** The file is looked at anew. */
    forget: (file: string): void => void onlyCopies.delete(file),

    assertMayBeReplaced(file: string): void {
      if (!onlyCopies.has(file) || !existsSync(file)) return;
      throw new Error(`Damaged project document could not be backed up and is left as it is: ${file}`);
    },
  };
}

const reasonOf = (reading: DocumentReading): string =>
  "refusal" in reading ? reading.refusal : (reading.damage ?? "");

const saysLess = (document: ProjectDocument, former: ProjectDocument): boolean =>
  writeDocument(document).length < writeDocument(former).length;
