import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage, parseJson, type WaitingChapter, waitingChapterSchema } from "@tessary/shared-contracts";
import { atomicWriteFileSync } from "../files/atomic-write";
import { readRegularFileSync } from "../files/read-regular-file";
import { getUserBrimelDir } from "../files/user-folder";
import { ledgerNameOf } from "../prose-lint/chapter-ledger";
import { logger } from "../runs/logger";
import { sessionFiles } from "../sessions/session-files";

const folder = (): string => join(getUserBrimelDir(), "waiting-chapters");

/**
 * For a chapter whose project is out of reach: its disk is full, or its folder was renamed while the chapter was written.
 * Never fails.
 */
export function keepChapterAtHome(chapter: WaitingChapter): void {
  const { sessionId, data } = chapter;
  try {
    mkdirSync(folder(), { recursive: true });
    const name = `${sessionId}-${ledgerNameOf(data.episodeId ?? data.chapterId)}.json`;
    atomicWriteFileSync(join(folder(), name), JSON.stringify(chapter));
  } catch (error) {
    logger.warn({ sessionId, err: errorMessage(error) }, "waiting chapter not kept → it ends with its window");
  }
}

/** Whatever its folder is called by now, a project is known by the conversations that lie in it. */
export function chaptersAtHome(projectPath: string): { chapter: WaitingChapter; forget(): void }[] {
  if (!existsSync(folder())) return [];
  return readdirSync(folder()).flatMap((name) => {
    const file = join(folder(), name);
    try {
      const chapter = waitingChapterSchema.parse(parseJson(readRegularFileSync(file).toString()));
      const isHere = existsSync(sessionFiles(projectPath, chapter.sessionId).meta);
      return isHere ? [{ chapter, forget: () => rmSync(file, { force: true }) }] : [];
    } catch (error) {
      logger.warn({ file, err: errorMessage(error) }, "waiting chapter is unreadable → left out");
      return [];
    }
  });
}
