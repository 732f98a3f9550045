import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  decodeFileToUtf8,
  type LandedChapter,
  planNewChapterFile,
  readRegularFileSync,
  settleWaitingChapter,
} from "@tessary/desktop-agent";
import {
  acceptChapterCandidateCore,
  type CandidateLanding,
  type Chapter,
  type ChapterAcceptance,
  type ChapterCandidate,
  chapterToWrite,
  describeAcceptSkip,
  hasProse,
  type ProjectDocument,
  preserveChapterFrontmatter,
  readHeading,
  stripChapterFrontmatter,
  withNewChapter,
} from "@tessary/shared-contracts";
import { assertWithinProject } from "../../ground/path-safety/containment";
import type { DocumentStore } from "./document-store";
import { nextVersion } from "./new-document";

/** The document with the drafted chapter in it, and the file that has to be saved along with it. */
export interface AcceptedChapter {
  chapterId: string;
  document: ProjectDocument;
  file: { path: string; text: string };
}

/**
 * Puts an accepted text into the chapter that tells its episode, and makes that chapter when there is none; a text without
 * a word only makes it. Nothing when it has no place in the project. Throws when its file lies outside. Writes nothing yet.
 */
export function acceptCandidate(projectDir: string, landing: CandidateLanding): AcceptedChapter | undefined {
  const place = findOrMakeChapter(projectDir, landing);
  if (!place) return undefined;
  const { chapterId, project, fileText } = place;
  const landed = acceptChapterCandidateCore({ ...landing, project, chapterId });
  if (!landed) return undefined;
  const { updatedProject, mdPath, mdContent } = landed;
  const former = readChapterText(projectDir, mdPath) ?? fileText;
  if (mdContent === "") return { chapterId, document: project, file: { path: mdPath, text: former } };
  return { chapterId, document: updatedProject, file: { path: mdPath, text: withProse(former, landing.candidate) } };
}

function findOrMakeChapter(projectDir: string, { project, chapterId, episodeId, candidate }: CandidateLanding) {
  const fileText = "";
  if (episodeId === undefined) return { project, chapterId, fileText };
  const told = chapterToWrite(project, episodeId).chapterId ?? chapterToWrite(project, episodeId, chapterId).chapterId;
  if (told !== undefined) return { project, chapterId: told, fileText };
  const plan = planNewChapterFile(projectDir, { episodeId, document: project }, candidate.title);
  if (!plan) return undefined;
  const { chapterId: stem, title } = plan;
  return { project: withNewChapter(project, episodeId, { stem, title }), chapterId: stem, fileText: plan.textWith() };
}

/** The heading above a chapter stays when its text is written anew, under the new title. */
function withProse(former: string, { title, content }: ChapterCandidate): string {
  const formerBody = stripChapterFrontmatter(former).trim();
  const isMark = formerBody !== "" && !hasProse(former);
  const heading = /^#\s.*/.exec(formerBody)?.[0].trimEnd();
  if (/^\s*#\s/.test(stripChapterFrontmatter(content))) return preserveChapterFrontmatter(former, content);
  if (isMark) return `${former.trimEnd()}\n\n${content}`;
  return preserveChapterFrontmatter(former, heading ? `${retitled(heading, title)}\n\n${content}` : content);
}

/** "# 第七章 夜渡" keeps its number. */
function retitled(heading: string, title = ""): string {
  const formerTitle = readHeading(heading)?.title;
  const newTitle = readHeading(`# ${title}`)?.title;
  if (!formerTitle || !newTitle) return heading;
  // The author may have put ornaments behind it.
  const at = heading.lastIndexOf(formerTitle);
  return heading.slice(0, at) + newTitle + heading.slice(at + formerTitle.length);
}

export function describeMissingChapter(
  projectDir: string,
  { chapterId, episodeId }: Pick<ChapterAcceptance, "chapterId" | "episodeId">,
): string {
  return episodeId === undefined
    ? `Chapter ${chapterId} not found or has no sections in project at ${projectDir}`
    : describeAcceptSkip("no-chapter");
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
     * Writes an accepted text into its chapter's file and the document, all of it or nothing. The caller holds the
     * project's lock.
     */
    landChapter(projectDir: string, accepted: ChapterAcceptance): LandedChapter {
      const project = loadProject(projectDir);
      if (!project) throw new Error(`Project not found at ${projectDir}`);
      const nowISO = new Date().toISOString();
      const landed = acceptCandidate(projectDir, { ...accepted, project, nowISO });
      if (!landed) throw new Error(describeMissingChapter(projectDir, accepted));
      const { chapterId, document, file } = landed;
      saveProject(projectDir, nextVersion(document, nowISO), [file]);
      if (accepted.candidate.content !== "") settleWaitingChapter(projectDir, accepted);
      return { chapterId, ...file };
    },

    loadChapterMetadata: (projectDir: string, chapterId: string): Chapter | null =>
      loadProject(projectDir)?.novel?.chapters.find(({ id }) => id === chapterId) ?? null,

    loadChapterMarkdown: readChapterText,
  };
}
