/*
 * Answers the requests with which pages read and write a project's document. The handlers have the
 * folder checked by `assertSafePath` before they touch it, and then go through `projectDocuments`.
 * The writes share `answerWrite`, which turns a failure into an answer, and they load, change and
 * save within one hold of the project's lock, so that no other holder can save between the two. A
 * project that a request has just begun is committed once the lock is free again. Reads try what
 * can be had without a load first and fall back to a load.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isSamePath } from "@tessary/desktop-agent";
import {
  type Chapter,
  type ChapterInput,
  errorMessage,
  isRecord,
  type ProjectDocument,
  type ProjectMeta,
  type ProjectMetaInput,
  type RequestChannel,
  type WriteResult,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { readDirectoryRecursive } from "../../ground/path-safety/folder-listing";
import { nextVersion } from "./new-document";
import type { ProjectDocuments } from "./project-documents";
import { withProjectLock } from "./project-lock";
import { applyMetaToDocument, newDocumentFor, projectMetaToLegacyShape, seedCreativeBrief } from "./project-meta";

/**
 * Holds when a page names no finite depth.
 */
const DEFAULT_DEPTH = 5;
const MAX_DEPTH = 8;

export interface DocumentChannelsNeeds {
  projectDocuments: ProjectDocuments;
  gitVersioning: { commitProjectCreateNode(projectDir: string): Promise<unknown> };
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

/**
 * `Extract` drops a name that `RequestChannel` does not have, so a misspelt channel fails to
 * compile where `answerWrite` is called with it.
 */
type WriteChannel = Extract<
  RequestChannel,
  "project:save-meta" | "project:ensure-document" | "project:sync-meta" | "project:sync-chapters-meta"
>;

/** How pages read and write what a project's document says about the work itself. */
export function registerProjectMetaIpc(channels: DesktopChannels, needs: DocumentChannelsNeeds): void {
  const { projectDocuments, gitVersioning, allowedPaths, log } = needs;
  const { loadProject, migrateLegacyProjectJson, saveProject } = projectDocuments;

  // `Input` is a promise to the compiler only. At run time nothing but "an object" is checked
  // here, so `write` must look at what it depends on.
  const answerWrite = <Input extends object>(
    channel: WriteChannel,
    write: (projectDir: string, input: Input) => Promise<unknown>,
  ) => {
    channels.answer(channel, async (projectDir: string, input: unknown): Promise<WriteResult> => {
      // Stands before the `try`, so a refused path rejects the request instead of becoming an `ok:
      // false` answer.
      allowedPaths.assertSafePath(projectDir);
      try {
        // Arrays pass as well, which the chapter list needs.
        if (typeof input !== "object" || input === null) throw new Error("There is nothing to write");
        // Single entries are looked at where they are used, and again when the document is saved.
        await write(projectDir, input as Input);
        return { ok: true };
      } catch (error) {
        const err = errorMessage(error);
        log.warn({ err, projectDir }, `${channel} failed`);
        return { ok: false, error: err };
      }
    });
  };

  /** Answers whether the project is new. */
  const writeMeta = (projectDir: string, input: ProjectMetaInput, complete = (document: ProjectDocument) => document) =>
    withProjectLock(projectDir, () => {
      // May itself save, when it takes in an older meta file, and so has to run under the lock.
      const existing = migrateLegacyProjectJson(projectDir);
      const document = applyMetaToDocument(existing ?? newDocumentFor(projectDir, input), input);
      // `complete` sees the document with the new meta already applied, and its additions belong
      // to the same version.
      saveProject(projectDir, nextVersion(complete(document)));
      return !existing;
    });

  answerWrite<ProjectMetaInput>("project:save-meta", async (projectDir, input) => {
    const isNew = await writeMeta(projectDir, input, (document) => seedCreativeBrief(document, input));
    // `writeMeta` has released the lock by now, so a slow commit holds up no other save.
    if (isNew) await gitVersioning.commitProjectCreateNode(projectDir);
  });

  answerWrite<ProjectMetaInput>("project:ensure-document", async (projectDir, input) => {
    // A quick look without the lock. Nothing found here does not yet mean that there is no
    // document, since some are only found by a load.
    if (projectDocuments.storedMeta(projectDir)) return;
    const isNew = await withProjectLock(projectDir, () => {
      // Asked again under the lock, as another request may have made the document meanwhile. An
      // existing one stays as it is, whatever `input` says.
      if (migrateLegacyProjectJson(projectDir)) return false;
      const document = applyMetaToDocument(newDocumentFor(projectDir, input), input);
      saveProject(projectDir, seedCreativeBrief(document, input));
      return true;
    });
    if (isNew) await gitVersioning.commitProjectCreateNode(projectDir);
  });

  // Begins a document where there is none, like the save above, but seeds no brief and commits
  // nothing.
  answerWrite<ProjectMetaInput>("project:sync-meta", (projectDir, input) => writeMeta(projectDir, input));

  answerWrite<ChapterInput[]>("project:sync-chapters-meta", (projectDir, chapters) =>
    withProjectLock(projectDir, () => {
      // Unlike the meta writes, this one begins no document: chapters alone do not make a project.
      const document = loadProject(projectDir);
      if (!document) throw new Error("project document not found");
      if (!Array.isArray(chapters) || !chapters.every(isRecord)) throw new Error("Chapters must be a list of records");
      const changed = withChapters(projectDir, document, chapters);
      // Each save is told to the page, which then derives its chapters anew and sends them here.
      if (isDeepStrictEqual(changed.novel?.chapters, document.novel?.chapters)) return;
      saveProject(projectDir, nextVersion(changed));
    }),
  );

  channels.answer("project:load-meta", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    // A function, so that `lastOutsideWrite` is asked after the meta was read, including by a load
    // that notices a new write.
    const forPage = (meta: ProjectMeta) => ({
      ...projectMetaToLegacyShape(meta, projectDir),
      lastOutsideWrite: projectDocuments.lastOutsideWrite(projectDir),
    });
    const meta = projectDocuments.storedMeta(projectDir);
    if (meta) return forPage(meta);
    // The load may repair or migrate the file, hence the lock that the quick answer above does
    // without.
    return withProjectLock(projectDir, () => {
      try {
        const document = migrateLegacyProjectJson(projectDir);
        return document && forPage(document.meta);
      } catch {
        // For the page, a project that cannot be read is one that is not there.
        return null;
      }
    });
  });

  channels.answer("project:load-document", async (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    const encoded = await projectDocuments.documentForPage(projectDir);
    if (encoded) return encoded;
    // Waits for another program's unfinished write and reads ahead, so that the load below is
    // quick.
    await projectDocuments.prepareSave(projectDir);
    try {
      return loadProject(projectDir);
    } catch {
      return null;
    }
  });

  channels.answer("project:take-replaced-plan", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    return projectDocuments.takeReplacedPlan(projectDir);
  });

  channels.answer("project:load-stored-chapters", async (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    return (await projectDocuments.chaptersForPage(projectDir)) ?? null;
  });

  channels.answer("project:read-directory", (projectDir, depth) => {
    allowedPaths.assertSafePath(projectDir);
    if (!existsSync(projectDir)) return [];
    // `Number.isFinite` converts nothing: "3", NaN and a missing depth all give 5. With the limits
    // below, 0 becomes 1 and 20 becomes 8.
    const levels = Number.isFinite(depth) ? Number(depth) : DEFAULT_DEPTH;
    return readDirectoryRecursive(projectDir, projectDir, Math.min(Math.max(levels, 1), MAX_DEPTH));
  });
}

/** The given chapters in their order. What a page does not know of a chapter stays. */
function withChapters(
  projectDir: string,
  document: ProjectDocument,
  chapters: readonly ChapterInput[],
): ProjectDocument {
  const { chapters: listed = [], former_chapters = [] } = document.novel ?? {};
  const stored = new Map(listed.map((chapter) => [chapter.id, chapter]));
  const merged = chapters.map((chapter) => {
    const known = stored.get(chapter.id);
    // The page's fields win and the rest stays: a stored summary survives when the page sends only
    // id and title. Sections fall back to the stored ones, then to an empty list.
    return { ...known, ...chapter, sections: chapter.sections ?? known?.sections ?? [] };
  });
  // Listed chapters come last, so one that stands in both lists keeps its listed state.
  const leftOut = new Map([...former_chapters, ...listed].map((chapter) => [chapter.id, chapter]));
  for (const { id } of chapters) leftOut.delete(id);
  const fileOf = ({ id }: ChapterInput) => join(projectDir, "chapters", `${id}.md`);
  /** An agent has registered it since the page read the folder. The page may also know it in another letter case. */
  const isNew = (chapter: Chapter) =>
    existsSync(fileOf(chapter)) && !chapters.some((other) => isSamePath(fileOf(other), fileOf(chapter)));
  // With a, b and c stored and c and a given, b is appended as [c, a, b] if its file exists.
  // Otherwise it goes on to the former chapters.
  const added = [...leftOut.values()].filter(isNew);
  for (const { id } of added) leftOut.delete(id);
  // Without a summary there is nothing to remember of a chapter that has gone, and it is dropped.
  const noted = [...leftOut.values()].filter(({ summary }) => summary);
  // The key is set even when the list is empty, or the spread of `document.novel` below would
  // bring the old list back.
  const former = { former_chapters: noted.length > 0 ? noted : undefined };
  // A new chapter that lacks something is refused when the document is checked.
  const novel = { ...document.novel, ...former, chapters: [...merged, ...added] } as ProjectDocument["novel"];
  return { ...document, novel };
}
