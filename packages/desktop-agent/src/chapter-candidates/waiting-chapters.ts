import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage, parseJson, type WaitingChapter, waitingChapterSchema } from "@tessary/shared-contracts";
import { clearWaitingScenes } from "../batch-records/batch-file";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { isNamedAfter, ledgerNameOf } from "../prose-lint/chapter-ledger";
import { logger } from "../runs/logger";
import { chaptersAtHome, keepChapterAtHome } from "./chapters-at-home";
import { archiveDraftOnce } from "./draft-archive";

const FOLDER = "chapter-candidates";

const folderOf = (projectPath: string): string => join(projectPath, ".brimel", FOLDER);

const fileOf = (projectPath: string, id: string): string => join(folderOf(projectPath), `${ledgerNameOf(id)}.json`);

/** Whose text it is. Older versions knew only the chapter. */
type Told = Pick<WaitingChapter["data"], "chapterId" | "episodeId">;

const idOf = ({ episodeId, chapterId }: Told): string => episodeId ?? chapterId;

/**
 * Keeps the text of a chapter on disk until the author has decided. A former text of the episode goes into the archive;
 * `correctedDraft` is its file there when the author had changed it. Throws when the disk refuses, and then the former text
 * still waits, and the new one comes back with the project.
 */
export function keepWaitingChapter(projectPath: string, chapter: WaitingChapter): { correctedDraft?: string } {
  bringBackWaitingChapters(projectPath);
  try {
    return replaceWaitingChapter(projectPath, chapter);
  } catch (error) {
    keepChapterAtHome(chapter);
    throw error;
  }
}

/** What a former window could not put into the project. */
export function bringBackWaitingChapters(projectPath: string): void {
  for (const { chapter } of chaptersAtHome(projectPath)) {
    try {
      replaceWaitingChapter(projectPath, chapter);
    } catch (error) {
      logger.warn({ projectPath, err: errorMessage(error) }, "waiting chapter stays in the author's home");
    }
  }
  archiveOtherCopies(projectPath);
}

/** Where two computers have written one text, a sync tool lays the other under a name that no decision would reach. */
function archiveOtherCopies(projectPath: string): void {
  for (const { file, chapter } of chaptersIn(projectPath)) {
    if (hasOwnName(file, chapter)) continue;
    try {
      archiveDraftOnce(projectPath, idOf(chapter.data), chapter.data.candidate.content);
      rmSync(file);
    } catch (error) {
      logger.warn({ file, err: errorMessage(error) }, "other copy of a waiting chapter not archived → tried again");
    }
  }
}

function replaceWaitingChapter(projectPath: string, chapter: WaitingChapter): { correctedDraft?: string } {
  const { data } = chapter;
  const former = findWaitingChapter(projectPath, data);
  // In its chapter the same text has a heading.
  const isOther = former && !data.candidate.content.includes(former.data.candidate.content);
  const correctedDraft = isOther ? archive(projectPath, former) : undefined;
  const isStillCorrected = !isOther && former?.isCorrected;
  writeWaitingChapter(projectPath, { ...chapter, ...(isStillCorrected && { isCorrected: true }) });
  if (former && idOf(former.data) !== idOf(data)) rmSync(fileOf(projectPath, idOf(former.data)), { force: true });
  return { ...(correctedDraft && { correctedDraft }) };
}

/** For a change of the text that waits, which is no other one. */
export function writeWaitingChapter(projectPath: string, chapter: WaitingChapter): void {
  makeHiddenFolder(projectPath, FOLDER);
  atomicWriteFileSync(fileOf(projectPath, idOf(chapter.data)), JSON.stringify(chapter, null, 2));
  forgetAtHome(projectPath, chapter.data);
}

function forgetAtHome(projectPath: string, told: Told): void {
  for (const { chapter, forget } of chaptersAtHome(projectPath)) if (idOf(chapter.data) === idOf(told)) forget();
}

/** The file that holds the text, if the author had corrected it. */
function archive(projectPath: string, { isCorrected, data }: WaitingChapter): string | undefined {
  const file = archiveDraftOnce(projectPath, idOf(data), data.candidate.content);
  return isCorrected ? file : undefined;
}

/** The one offered first comes first. */
export function listWaitingChapters(projectPath: string): WaitingChapter[] {
  return chaptersIn(projectPath)
    .flatMap(({ file, chapter }) => (hasOwnName(file, chapter) ? [chapter] : []))
    .sort((one, other) => Date.parse(one.createdAt) - Date.parse(other.createdAt));
}

const hasOwnName = (file: string, { data }: WaitingChapter): boolean =>
  [idOf(data), data.chapterId].some((id) => isNamedAfter(file, id));

function chaptersIn(projectPath: string): { file: string; chapter: WaitingChapter }[] {
  return fileNames(projectPath).flatMap((name) => {
    const file = join(folderOf(projectPath), name);
    const chapter = readChapter(file);
    return chapter ? [{ file, chapter }] : [];
  });
}

/** The text that waits for the episode. */
export function findWaitingChapter(projectPath: string, told: Told): WaitingChapter | undefined {
  const isTold = ({ data }: WaitingChapter) =>
    data.episodeId === undefined ? data.chapterId === told.chapterId : data.episodeId === told.episodeId;
  return [...new Set([idOf(told), told.chapterId])]
    .map((id) => fileOf(projectPath, id))
    .flatMap((file) => (existsSync(file) ? (readChapter(file) ?? []) : []))
    .find(isTold);
}

function fileNames(projectPath: string): string[] {
  try {
    return readdirSync(folderOf(projectPath)).filter((name) => name.endsWith(".json"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
      logger.warn({ projectPath, err: errorMessage(error) }, "waiting chapters cannot be listed");
    }
    return [];
  }
}

function readChapter(file: string): WaitingChapter | undefined {
  try {
    return waitingChapterSchema.parse(parseJson(readRegularFileSync(file).toString("utf8")));
  } catch (error) {
    logger.warn({ file, err: errorMessage(error) }, "waiting chapter is unreadable → left out");
    return undefined;
  }
}

/**
 * The author has refused the text. It stays in the archive, and its file there is answered when they had changed it.
 * Throws when it cannot be copied, and then it goes on waiting.
 */
export function refuseWaitingChapter(projectPath: string, chapter: WaitingChapter): { correctedDraft?: string } {
  const correctedDraft = archive(projectPath, chapter);
  forgetWaitingChapter(projectPath, chapter.data);
  return { ...(correctedDraft && { correctedDraft }) };
}

/** The text stands in the manuscript now, or was refused. */
export function forgetWaitingChapter(projectPath: string, told: Told): void {
  try {
    forgetAtHome(projectPath, told);
    const waiting = findWaitingChapter(projectPath, told);
    if (waiting) rmSync(fileOf(projectPath, idOf(waiting.data)), { force: true });
    clearWaitingScenes(projectPath, [told.chapterId]);
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ projectPath, ...told, err }, "decided chapter is still noted as waiting");
  }
}
