import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage, parseJson, type WaitingChapter, waitingChapterSchema } from "@tessary/shared-contracts";
import { clearWaitingScenes } from "../batch-records/batch-file";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { ledgerNameOf } from "../prose-lint/chapter-ledger";
import { logger } from "../runs/logger";

const FOLDER = "chapter-candidates";

const folderOf = (projectPath: string): string => join(projectPath, ".brimel", FOLDER);
const nameOf = (chapterId: string): string => `${ledgerNameOf(chapterId)}.json`;

/**
 * Keeps an offered chapter until the author has decided: a window forgets with its end what it was shown. A newer text of
 * the chapter takes the place of the older one. A failure costs no more than that.
 */
export function keepWaitingChapter(projectPath: string, chapter: WaitingChapter): void {
  try {
    storeWaitingChapter(projectPath, chapter);
  } catch (error) {
    const { chapterId } = chapter.data;
    const err = errorMessage(error);
    logger.warn({ projectPath, chapterId, err }, "waiting chapter not kept → it waits only as long as its window");
  }
}

/** The same for whoever has to know that it is kept. */
export function storeWaitingChapter(projectPath: string, chapter: WaitingChapter): void {
  const folder = makeHiddenFolder(projectPath, FOLDER);
  atomicWriteFileSync(join(folder, nameOf(chapter.data.chapterId)), JSON.stringify(chapter, null, 2));
}

/** The one offered first comes first. */
export function listWaitingChapters(projectPath: string): WaitingChapter[] {
  return fileNames(projectPath)
    .flatMap((name) => readChapter(join(folderOf(projectPath), name)) ?? [])
    .sort((one, other) => Date.parse(one.createdAt) - Date.parse(other.createdAt));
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

/** The author has accepted or rejected these chapters, or their text has come into the manuscript by another road. */
export function settleWaitingChapters(projectPath: string, chapterIds: readonly string[]): void {
  try {
    for (const chapterId of chapterIds) rmSync(join(folderOf(projectPath), nameOf(chapterId)), { force: true });
    clearWaitingScenes(projectPath, chapterIds);
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ projectPath, chapterIds, err }, "decided chapters are still noted as waiting");
  }
}

/** What a conversation has offered goes with it. */
export function settleWaitingChaptersOf(projectPath: string, sessionId: string): void {
  const own = listWaitingChapters(projectPath).filter((chapter) => chapter.sessionId === sessionId);
  if (own.length > 0) {
    settleWaitingChapters(
      projectPath,
      own.map(({ data }) => data.chapterId),
    );
  }
}
