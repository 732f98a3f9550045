import { existsSync } from "node:fs";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFileSync, settleWaitingChapters } from "@tessary/desktop-agent";
import {
  acceptChapterCandidateCore,
  type CandidateLanding,
  type Chapter,
  type ChapterCandidate,
  type ProjectDocument,
  preserveChapterFrontmatter,
  type StoryDecision,
} from "@tessary/shared-contracts";
import { assertWithinProject } from "../../ground/path-safety/containment";
import type { DocumentStore } from "./document-store";
import { nextVersion } from "./new-document";
import type { FileText } from "./write-together";

/** The document with the drafted chapter in it, and the file that has to be saved along with it. */
export interface AcceptedChapter {
  document: ProjectDocument;
  file: FileText;
}

/** Nothing when the chapter has no place in the project. Throws when its file lies outside. Writes nothing yet. */
export function acceptCandidate(projectDir: string, landing: CandidateLanding): AcceptedChapter | undefined {
  const landed = acceptChapterCandidateCore(landing);
  if (!landed) return undefined;
  const { updatedProject, mdPath, mdContent } = landed;
  const text = preserveChapterFrontmatter(readChapterText(projectDir, mdPath) ?? undefined, mdContent);
  return { document: updatedProject, file: { path: mdPath, text } };
}

export function describeMissingChapter(projectDir: string, chapterId: string): string {
  return `Chapter ${chapterId} not found or has no sections in project at ${projectDir}`;
}

/** The text of a chapter file, whatever its encoding; null when there is no such file. */
function readChapterText(projectDir: string, contentFile: string): string | null {
  const file = join(projectDir, contentFile);
  assertWithinProject(projectDir, file);
  return existsSync(file) ? decodeFileToUtf8(readRegularFileSync(file)) : null;
}

export function createChapterAcceptance({ loadProject, saveProject }: DocumentStore) {
  return {
    /**
     * Writes a drafted chapter into its file and the document, and answers the file, from the project folder on. The
     * caller holds the project's lock.
     */
    acceptChapterCandidate(
      projectDir: string,
      chapterId: string,
      runId: string,
      candidate: ChapterCandidate,
      storyDecisions?: readonly StoryDecision[],
    ): string {
      const project = loadProject(projectDir);
      if (!project) throw new Error(`Project not found at ${projectDir}`);
      const nowISO = new Date().toISOString();
      const landing = { project, chapterId, runId, candidate, nowISO, storyDecisions };
      const accepted = acceptCandidate(projectDir, landing);
      if (!accepted) throw new Error(describeMissingChapter(projectDir, chapterId));
      saveProject(projectDir, nextVersion(accepted.document, nowISO), [accepted.file]);
      settleWaitingChapters(projectDir, [chapterId]);
      return accepted.file.path;
    },

    loadChapterMetadata: (projectDir: string, chapterId: string): Chapter | null =>
      loadProject(projectDir)?.novel?.chapters.find(({ id }) => id === chapterId) ?? null,

    loadChapterMarkdown: readChapterText,
  };
}
