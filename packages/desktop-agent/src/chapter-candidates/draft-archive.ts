import { createHash } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import type { ChapterChain } from "../contracts/chapter-chain";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";

/** In the project's hidden folder, with a folder for each episode. */
export const CHAPTER_ARCHIVE = "chapter-archive";
const DRAFT_FILE = /^draft-v(\d+)\.md$/;

/** The hash keeps ids apart that look alike without their Chinese characters. */
export function archiveDirName(episodeId: string): string {
  const hash = createHash("sha256").update(episodeId, "utf8").digest("hex");
  return `${legacyArchiveDirName(episodeId).slice(0, 64)}-${hash.slice(0, 8)}`;
}

/** Folders of this name are still read, never written. */
export function legacyArchiveDirName(episodeId: string): string {
  return episodeId.replace(/[^A-Za-z0-9_-]/g, "_");
}

/** Keeps each draft that the author is shown, beside the earlier ones. A failure costs the copy and not the run. */
export const writeDraftCheckpointArchive: ChapterChain["writeDraftCheckpointArchive"] = async (
  projectPath,
  episodeId,
  draftText,
) => {
  if (episodeId === "" || draftText.trim() === "") return undefined;
  try {
    return archiveDraft(projectPath, episodeId, draftText);
  } catch (error) {
    logger.warn(
      { episodeId, err: errorMessage(error) },
      "writer-node: draft checkpoint 草稿落章档案失败 → 继续（草稿仍在 chainSnapshot/审阅卡，下次 checkpoint 再试）",
    );
    return undefined;
  }
};

function archiveDraft(projectPath: string, episodeId: string, draftText: string): string {
  const folder = makeHiddenFolder(projectPath, CHAPTER_ARCHIVE, archiveDirName(episodeId));
  const numbers = readdirSync(folder).map((name) => Number(DRAFT_FILE.exec(name)?.[1] ?? 0));
  const file = `draft-v${Math.max(0, ...numbers) + 1}.md`;
  atomicWriteFileSync(join(folder, file), draftText);
  return file;
}

/** Sees to it that the archive holds the text, and answers its file, from the project folder on. Throws when it cannot. */
export function archiveDraftOnce(projectPath: string, episodeId: string, draftText: string): string {
  return (
    findArchivedDraft(projectPath, episodeId, draftText) ??
    join(".brimel", CHAPTER_ARCHIVE, archiveDirName(episodeId), archiveDraft(projectPath, episodeId, draftText))
  );
}

/** Where the author finds a draft that has come into no chapter; undefined when the archive does not hold it. */
export function describeArchivedDraft(projectPath: string, episodeId: string, draftText: string): string | undefined {
  const file = findArchivedDraft(projectPath, episodeId, draftText);
  return file && `写好的这一稿存在 ${file}`;
}

/** The archive's file, from the project folder on, that holds this very draft. */
export function findArchivedDraft(projectPath: string, episodeId: string, draftText: string): string | undefined {
  const folder = join(".brimel", CHAPTER_ARCHIVE, archiveDirName(episodeId));
  const holdsDraft = (name: string) => readRegularFileSync(join(projectPath, folder, name)).toString() === draftText;
  try {
    const name = readdirSync(join(projectPath, folder)).find((name) => DRAFT_FILE.test(name) && holdsDraft(name));
    return name && join(folder, name);
  } catch {
    // No draft was archived, or none can be read: the author is then told of no file.
    return undefined;
  }
}
