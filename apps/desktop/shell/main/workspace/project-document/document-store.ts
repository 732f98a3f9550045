import { existsSync, rmSync, type Stats, statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { ProjectDocumentReading } from "@tessary/desktop-agent";
import { EncodedReply } from "@tessary/desktop-host";
import {
  type ProjectDocument,
  type ProjectMeta,
  type ProjectQuarantine,
  saysTheSame,
  withEpisodeChapters,
} from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import { isShortened, keepBeforeLoss, keepFormerText, snapshotToLocalHistory } from "../local-history/local-history";
import type { FileMoves } from "../local-history/move-into-place";
import { checkDocument, documentTexts, seal, writeDocument } from "./checked-document";
import type { LastPlans } from "./last-plans";
import { bootstrapProjectFromMeta, LEGACY_META_FILE, readLegacyMeta } from "./legacy-meta";
import type { PlanForNextStart } from "./plan-for-next-start";
import type { Quarantine } from "./quarantine";
import { createReadAhead } from "./read-ahead";
import { type DocumentReading, isSound, readDocumentFile, type SoundReading } from "./read-document";
import { createRecentDocuments, fileState } from "./recent-documents";
import { createReplacedPlans } from "./replaced-plans";
import { createStoredMetas } from "./stored-meta";
import { type FileText, writeTogether } from "./write-together";

export const PROJECT_FILE = "project.yaml";
const MOST_PARTS_IN_LOG = 20;

interface LoadedProject {
  /** Shared with everyone who loads it, and frozen: changes are made on a copy. */
  document: ProjectDocument | null;
  /** What happened to a file that could not be read as it was. */
  quarantined: ProjectQuarantine | null;
}

export interface DocumentStoreNeeds {
  quarantine: Quarantine;
  arrivingFiles: ArrivingFiles;
  fileMoves: FileMoves;
  toolEvents: Pick<ToolEvents, "notifyProjectQuarantined">;
  lastPlans: LastPlans;
  planForNextStart: PlanForNextStart;
  textThreads: TextThreads;
  log: Logger;
}

export type DocumentStore = ReturnType<typeof createDocumentStore>;

/**
 * Reads and writes the one document of each project folder. Callers check the folder's path first, and hold the
 * project's lock from their load to their save.
 */
export function createDocumentStore(needs: DocumentStoreNeeds) {
  const { quarantine, arrivingFiles, fileMoves, toolEvents, lastPlans, planForNextStart, textThreads, log } = needs;
  const recent = createRecentDocuments();
  const readStoredMeta = createStoredMetas();
  const replacedPlans = createReplacedPlans(lastPlans, readStoredMeta);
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
  const savedListeners = new Set<(projectDir: string) => void>();
  /** By file, how this application left it last, and how another program did. */
  const ownWrites = new Map<string, string>();
  const outsideWrites = new Map<string, string>();
  /** Damaged files that no backup could be made of: nothing may be written over them. */
  const onlyCopies = new Set<string>();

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

  const whenWhole = (projectDir: string, read: (file: string) => Promise<void>): Promise<void> => {
    const file = resolve(projectDir, PROJECT_FILE);
    return arrivingFiles.untilWhole(async () => {
      if (isCutOff(file, statSync(file, { throwIfNoEntry: false }))) return false;
      await read(file);
      return !isArriving(file, statSync(file, { throwIfNoEntry: false }));
    });
  };

  /**
   * Waits for what another program is still writing, and reads a long document in a thread of its own, so that a load right
   * after it takes no time. Never fails: the load reads what could not be read ahead.
   */
  const readAhead = (projectDir: string): Promise<void> => whenWhole(projectDir, ahead.readAhead);

  const write = (
    projectDir: string,
    document: ProjectDocument,
    texts: readonly FileText[] = [],
    beforeReplacing?: () => void,
  ) => {
    const file = resolve(projectDir, PROJECT_FILE);
    const text = documentTexts(document, recent.last(file)?.document);
    writeTogether(fileMoves, projectDir, [...texts, { path: PROJECT_FILE, text }], beforeReplacing);
    const stats = statSync(file);
    ownWrites.set(file, fileState(stats));
    // Whoever saves may have to write more at once, such as the project's new name.
    queueMicrotask(() => lastPlans.keep(file));
    ahead.noteSaved(file, stats);
    remember(file, stats, { document });
  };

  const repair = (projectDir: string, file: string, damaged: Stats, document: ProjectDocument) => {
    try {
      write(projectDir, document);
    } catch (err) {
      // On a full or locked disk the author can still read on. The next save repairs the file.
      log.warn({ projectDir, err }, "damaged project document could not be replaced yet");
      remember(file, damaged, { document });
    }
  };

  /** A misspelt key, or what a newer version has written: the save drops it. */
  const keepUnknownParts = (projectDir: string, file: string) => {
    const unknownParts = recent.unknownPartsOf(file).slice(0, MOST_PARTS_IN_LOG);
    if (unknownParts.length === 0) return;
    keepBeforeLoss(projectDir, file);
    const kept =
      "project document holds parts unknown to this version; it was kept in the local history before the save";
    log.warn({ projectDir, unknownParts }, kept);
  };

  const putRight = (
    projectDir: string,
    file: string,
    stats: Stats,
    reading: DocumentReading | undefined,
  ): LoadedProject => {
    const rest = reading && "document" in reading ? seal(reading.document) : undefined;
    const former = recent.last(file)?.document ?? replacedPlans.read(file, stats, rest);
    // The beginning of a file that never arrived as a whole says less than what the author had. A merge may do so too.
    const isMerged = reading && "document" in reading && reading.isMerged;
    const document = former && (!rest || (!isMerged && saysLess(rest, former))) ? former : rest;
    const reason = reading ? reasonOf(reading) : "The file is empty";
    if (!document) return { document: null, quarantined: reading ? takeAway(file, reading) : null };

    if (!former) replacedPlans.keep(file, document);
    else if (document !== former) keepFormerText(projectDir, file, () => writeDocument(former));
    // The damaged file is replaced at once. Were it only taken away, whoever loads next would begin an empty project.
    const backupPath = quarantine.copyCorruptFile(file);
    if (backupPath === null) onlyCopies.add(file);
    else repair(projectDir, file, stats, document);
    return { document, quarantined: { backupPath, reason, recovered: true } };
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

  const loadProjectWithQuarantine = (projectDir: string): LoadedProject => {
    fileMoves.finishInterruptedMoves(projectDir);
    const file = resolve(projectDir, PROJECT_FILE);
    const stats = statSync(file, { throwIfNoEntry: false });
    onlyCopies.delete(file);
    const former = recent.last(file);
    if (former && isArriving(file, stats)) return { document: former.document, quarantined: null };
    if (!stats) return { document: null, quarantined: null };
    noteOutsideWrite(file, stats);
    const known = recent.get(file, stats);
    if (known) return { document: known, quarantined: null };

    const reading = ahead.takeDamaged(file, stats) ?? readDocumentFile(file);
    if (!isSound(reading)) return putRight(projectDir, file, stats, reading);
    return { document: takeOver(file, stats, reading), quarantined: null };
  };

  const noteOutsideWrite = (file: string, stats: Stats): void => {
    const state = fileState(stats);
    if (ownWrites.get(file) !== state) outsideWrites.set(file, state);
  };

  /** Tells the author what was lost. */
  const reported = (projectDir: string, { document, quarantined }: LoadedProject): ProjectDocument | null => {
    if (quarantined) {
      log.warn({ projectDir, ...quarantined }, "project document quarantined");
      toolEvents.notifyProjectQuarantined(projectDir, quarantined);
    }
    return document;
  };

  /**
   * Answers the document as it was saved, shared and frozen like a loaded one. `texts` are chapter files that are written
   * with it, all of them or none.
   */
  const saveProject = (
    projectDir: string,
    document: ProjectDocument,
    texts: readonly FileText[] = [],
  ): ProjectDocument => {
    const folder = resolve(projectDir);
    const file = join(folder, PROJECT_FILE);
    const former = recent.last(file)?.document;
    const checked = checkDocument(withEpisodeChapters(checkDocument(document, former)), former);
    if (onlyCopies.has(file) && existsSync(file)) {
      throw new Error(`Damaged project document could not be backed up and is left as it is: ${file}`);
    }
    if (former) assertUnchanged(file);
    else replacedPlans.keep(file);
    for (const { path } of texts) snapshotToLocalHistory(folder, join(folder, path));
    keepUnknownParts(folder, file);
    // A slow disk takes a while for a long plan, and another program may save meanwhile.
    write(folder, checked, texts, () => former && assertUnchanged(file));

    for (const listener of savedListeners) {
      try {
        listener(folder);
      } catch (error) {
        console.error("[saveProject] project-saved listener failed", folder, error);
      }
    }
    return checked;
  };

  /** Since the load that the save builds on. */
  const assertUnchanged = (file: string) => {
    const stats = statSync(file, { throwIfNoEntry: false });
    // Moved, deleted, or on a disk that went away: a save would begin an empty project in its place.
    if (!stats) throw new Error(`ENOENT: Project document not found: ${file}`);
    if (!recent.get(file, stats))
      throw new Error(`EBUSY: Another program has just written the project document: ${file}`);
  };

  const migrateLegacyProjectJsonWithQuarantine = (projectDir: string): LoadedProject => {
    const loaded = loadProjectWithQuarantine(projectDir);
    const legacyFile = join(projectDir, LEGACY_META_FILE);
    if (!existsSync(legacyFile)) return loaded;
    const legacy = readLegacyMeta(projectDir);
    // A file that cannot be read has nothing to add, and stays for the author to look at.
    if (!legacy && loaded.document) return loaded;

    const document = loaded.document
      ? withLegacyMeta(loaded.document, legacy?.extra)
      : bootstrapProjectFromMeta(projectDir);
    const saved = document === loaded.document ? document : saveProject(projectDir, document);
    if (legacy) {
      try {
        rmSync(legacyFile);
      } catch (err) {
        log.debug({ projectDir, err }, "legacy project file stays");
      }
    }
    return { document: saved, quarantined: loaded.quarantined };
  };

  /**
   * Of a long and sound document, encoded where it was read. For any other there is nothing: whoever asks loads it.
   */
  const encodedForPage = async (
    projectDir: string,
    read: (file: string) => Promise<EncodedReply | undefined>,
  ): Promise<EncodedReply | undefined> => {
    try {
      fileMoves.finishInterruptedMoves(projectDir);
      const file = resolve(projectDir, PROJECT_FILE);
      const stats = statSync(file, { throwIfNoEntry: false });
      if (arrivingFiles.isArriving(file, stats) || isCutOff(file, stats)) return undefined;
      return await read(file);
    } catch (err) {
      log.warn({ projectDir, err }, "project document could not be encoded beside other work");
      return undefined;
    }
  };

  return {
    readAhead,
    /** The same with a short one in place, for a moment in which nobody waits. */
    readShort(projectDir: string): void {
      const file = resolve(projectDir, PROJECT_FILE);
      if (!isCutOff(file, statSync(file, { throwIfNoEntry: false }))) ahead.readShort(file);
    },
    keepForNextStart: ahead.keepForNextStart,

    /** The same before an operation that may also save, so that the save takes no time either. */
    prepareSave: (projectDir: string): Promise<void> => whenWhole(projectDir, ahead.prepareSave),

    /** For a folder that was just made: a project that lay there before is none of its business. */
    forgetProject(projectDir: string): void {
      const file = resolve(projectDir, PROJECT_FILE);
      recent.forget(file);
      lastPlans.forget(file);
    },

    /** The author has returned to another version of the plan, which no later start takes for a replaced one. */
    notePlanChosen: (projectDir: string): void => lastPlans.keep(resolve(projectDir, PROJECT_FILE)),

    documentForPage: (projectDir: string) =>
      encodedForPage(projectDir, async (file) => {
        const document = await ahead.readForPage(file);
        return document && new EncodedReply(document.parts, document.ahead);
      }),

    /** The list of its chapters alone, ahead of the whole. */
    chaptersForPage: (projectDir: string) =>
      encodedForPage(projectDir, async (file) => {
        const chapters = await ahead.readChaptersForPage(file);
        return chapters && new EncodedReply(chapters);
      }),

    /** The plan that was saved here last, when it was replaced before this start by one that lacks its changes. Only once. */
    async takeReplacedPlan(projectDir: string): Promise<ProjectDocument | null> {
      await readAhead(projectDir);
      return replacedPlans.take(resolve(projectDir, PROJECT_FILE));
    },

    /** The document's meta when the head of its file tells it. Nothing when only a load can find or mend it. */
    storedMeta(projectDir: string): ProjectMeta | undefined {
      if (existsSync(join(projectDir, LEGACY_META_FILE)) || fileMoves.isWaiting(projectDir, "unfinished-save")) return;
      const file = resolve(projectDir, PROJECT_FILE);
      const stats = statSync(file, { throwIfNoEntry: false });
      return stats?.isFile() ? readStoredMeta(file, stats) : undefined;
    },

    /** Another value each time that another program has written the document. */
    lastOutsideWrite(projectDir: string): string | undefined {
      const file = resolve(projectDir, PROJECT_FILE);
      const stats = statSync(file, { throwIfNoEntry: false });
      if (stats) noteOutsideWrite(file, stats);
      return outsideWrites.get(file);
    },

    /** The document, or why there is none, when that can be had without a load, which may have to repair its file. */
    async knownProject(projectDir: string): Promise<ProjectDocumentReading | undefined> {
      await readAhead(projectDir);
      const file = resolve(projectDir, PROJECT_FILE);
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats) return undefined;
      const project = recent.get(file, stats);
      if (project) return { project };
      const damaged = ahead.findDamaged(file, stats);
      if (!damaged) return undefined;
      return "document" in damaged ? { project: damaged.document } : { problem: "unreadable", error: damaged.refusal };
    },

    loadProjectWithQuarantine,
    loadProject: (projectDir: string) => reported(projectDir, loadProjectWithQuarantine(projectDir)),
    migrateLegacyProjectJson: (projectDir: string) =>
      reported(projectDir, migrateLegacyProjectJsonWithQuarantine(projectDir)),
    saveProject,

    /** `listener` hears the resolved project folder after every save, until the answer is called. */
    subscribeProjectSaved(listener: (projectDir: string) => void): () => void {
      savedListeners.add(listener);
      return () => void savedListeners.delete(listener);
    },
  };
}

const reasonOf = (reading: DocumentReading): string =>
  "refusal" in reading ? reading.refusal : (reading.damage ?? "");

const saysLess = (document: ProjectDocument, former: ProjectDocument): boolean =>
  writeDocument(document).length < writeDocument(former).length;

/** The same document when it has all of that already. */
function withLegacyMeta(document: ProjectDocument, legacy: Partial<ProjectMeta> = {}): ProjectDocument {
  const isKnown = Object.keys(legacy).every((key) => key in document.meta);
  return isKnown ? document : { ...document, meta: { ...legacy, ...document.meta } };
}
