import { existsSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import type { ProjectDocumentReading } from "@tessary/desktop-agent";
import { type ProjectDocument, type ProjectMeta, withEpisodeChapters } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import { keepBeforeLoss, snapshotToLocalHistory } from "../local-history/local-history";
import type { FileMoves } from "../local-history/move-into-place";
import { checkDocument, documentTexts } from "./checked-document";
import { createDamagedDocuments, type LoadedProject } from "./damaged-documents";
import { createDocumentFiles } from "./document-files";
import { createDocumentsForPage } from "./documents-for-page";
import type { LastPlans } from "./last-plans";
import { LEGACY_META_FILE, takeInLegacyMeta } from "./legacy-meta";
import { createOutsideWrites } from "./outside-writes";
import type { PlanForNextStart } from "./plan-for-next-start";
import type { Quarantine } from "./quarantine";
import { isSound, readDocumentFile } from "./read-document";
import { createReplacedPlans } from "./replaced-plans";
import { createStoredMetas } from "./stored-meta";
import { type FileText, writeTogether } from "./write-together";

export const PROJECT_FILE = "project.yaml";
const MOST_PARTS_IN_LOG = 20;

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

const fileOf = (projectDir: string) => resolve(projectDir, PROJECT_FILE);

/**
 * Reads and writes the one document of each project folder. Callers check the folder's path first, and hold the
 * project's lock from their load to their save.
 */
export function createDocumentStore(needs: DocumentStoreNeeds) {
  const { fileMoves, toolEvents, lastPlans, log } = needs;
  const readStoredMeta = createStoredMetas();
  const replacedPlans = createReplacedPlans(lastPlans, readStoredMeta);
  const files = createDocumentFiles({ ...needs, replacedPlans });
  const { recent, ahead } = files;
  const outsideWrites = createOutsideWrites();
  const forPage = createDocumentsForPage({ ...needs, files });
  const savedListeners = new Set<(projectDir: string) => void>();

  const write = (
    projectDir: string,
    document: ProjectDocument,
    texts: readonly FileText[] = [],
    beforeReplacing?: () => void,
  ) => {
    const file = fileOf(projectDir);
    const text = documentTexts(document, recent.last(file)?.document);
    writeTogether(fileMoves, projectDir, [...texts, { path: PROJECT_FILE, text }], beforeReplacing);
    const stats = statSync(file);
    outsideWrites.noteOwn(file, stats);
    // Whoever saves may have to write more at once, such as the project's new name.
    queueMicrotask(() => lastPlans.keep(file));
    ahead.noteSaved(file, stats);
    files.remember(file, stats, { document });
  };

  const damaged = createDamagedDocuments({ ...needs, files, replacedPlans, replace: write });

  /**
   * Waits for what another program is still writing, and reads a long document in a thread of its own, so that a load right
   * after it takes no time. Never fails: the load reads what could not be read ahead.
   */
  const readAhead = (projectDir: string): Promise<void> => files.whenWhole(fileOf(projectDir), ahead.readAhead);

  const loadProjectWithQuarantine = (projectDir: string): LoadedProject => {
    fileMoves.finishInterruptedMoves(projectDir);
    const file = fileOf(projectDir);
    const stats = statSync(file, { throwIfNoEntry: false });
    damaged.forget(file);
    const former = recent.last(file);
    if (former && files.isArriving(file, stats)) return { document: former.document, quarantined: null };
    if (!stats) return { document: null, quarantined: null };
    outsideWrites.noteSeen(file, stats);
    const known = recent.get(file, stats);
    if (known) return { document: known, quarantined: null };

    const reading = ahead.takeDamaged(file, stats) ?? readDocumentFile(file);
    if (!isSound(reading)) return damaged.putRight(file, stats, reading);
    return { document: files.takeOver(file, stats, reading), quarantined: null };
  };

  /** Tells the author what was lost. */
  const reported = (projectDir: string, { document, quarantined }: LoadedProject): ProjectDocument | null => {
    if (quarantined) {
      log.warn({ projectDir, ...quarantined }, "project document quarantined");
      toolEvents.notifyProjectQuarantined(projectDir, quarantined);
    }
    return document;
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
    const file = fileOf(folder);
    const former = recent.last(file)?.document;
    const checked = checkDocument(withEpisodeChapters(checkDocument(document, former)), former);
    damaged.assertMayBeReplaced(file);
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

  return {
    readAhead,
    /** The same with a short one in place, for a moment in which nobody waits. */
    readShort(projectDir: string): void {
      const file = fileOf(projectDir);
      if (!files.isCutOff(file, statSync(file, { throwIfNoEntry: false }))) ahead.readShort(file);
    },
    keepForNextStart: ahead.keepForNextStart,

    /** The same before an operation that may also save, so that the save takes no time either. */
    prepareSave: (projectDir: string): Promise<void> => files.whenWhole(fileOf(projectDir), ahead.prepareSave),

    /** For a folder that was just made: a project that lay there before is none of its business. */
    forgetProject(projectDir: string): void {
      const file = fileOf(projectDir);
      recent.forget(file);
      lastPlans.forget(file);
    },

    /** The author has returned to another version of the plan, which no later start takes for a replaced one. */
    notePlanChosen(projectDir: string): void {
      const file = fileOf(projectDir);
      replacedPlans.giveWay(file);
      lastPlans.keep(file);
    },

    /** Of a long plan, so that nobody has to load it for its page. */
    documentForPage: (projectDir: string) => forPage.whole(fileOf(projectDir)),
    chaptersForPage: (projectDir: string) => forPage.chapters(fileOf(projectDir)),

    /** The plan that was saved here last, when it was replaced before this start by one that lacks its changes. Only once. */
    async takeReplacedPlan(projectDir: string): Promise<ProjectDocument | null> {
      await readAhead(projectDir);
      return replacedPlans.take(fileOf(projectDir));
    },

    /** The document's meta when the head of its file tells it. Nothing when only a load can find or mend it. */
    storedMeta(projectDir: string): ProjectMeta | undefined {
      if (existsSync(join(projectDir, LEGACY_META_FILE)) || fileMoves.isWaiting(projectDir, "unfinished-save")) return;
      const file = fileOf(projectDir);
      const stats = statSync(file, { throwIfNoEntry: false });
      return stats?.isFile() ? readStoredMeta(file, stats) : undefined;
    },

    /** Another value each time that another program has written the document. */
    lastOutsideWrite: (projectDir: string): string | undefined => outsideWrites.last(fileOf(projectDir)),

    /** The document, or why there is none, when that can be had without a load, which may have to repair its file. */
    async knownProject(projectDir: string): Promise<ProjectDocumentReading | undefined> {
      await readAhead(projectDir);
      const file = fileOf(projectDir);
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats) return undefined;
      const project = recent.get(file, stats);
      if (project) return { project };
      const reading = ahead.findDamaged(file, stats);
      if (!reading) return undefined;
      return "document" in reading ? { project: reading.document } : { problem: "unreadable", error: reading.refusal };
    },

    loadProjectWithQuarantine,
    loadProject: (projectDir: string) => reported(projectDir, loadProjectWithQuarantine(projectDir)),

    /** Also of a project from before there was a project document. */
    migrateLegacyProjectJson(projectDir: string): ProjectDocument | null {
      const { document, quarantined } = loadProjectWithQuarantine(projectDir);
      const save = (whole: ProjectDocument) => saveProject(projectDir, whole);
      return reported(projectDir, { document: takeInLegacyMeta(projectDir, document, save, log), quarantined });
    },

    saveProject,

    /** `listener` hears the resolved project folder after every save, until the answer is called. */
    subscribeProjectSaved(listener: (projectDir: string) => void): () => void {
      savedListeners.add(listener);
      return () => void savedListeners.delete(listener);
    },
  };
}
