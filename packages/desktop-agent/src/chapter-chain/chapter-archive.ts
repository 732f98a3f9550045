import { createHash } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import {
  errorMessage,
  parseJson,
  researchBriefDeviationSchema,
  researchBriefSchema,
  researchSuspensionSchema,
  stableJsonStringify,
  verificationVerdictSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ChapterChain } from "../contracts/chapter-chain";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";

const filledText = z.string().min(1);

const ARCHIVE = "chapter-archive";
const RESEARCH_FILE = "research-brief.json";
const DRAFT_FILE = /^draft-v(\d+)\.md$/;

/** What the writer found out for a chapter, and how far it was checked. */
export const archivedResearchBriefSchema = z.object({
  episodeId: filledText,
  /** Of the chapter card that the research was made for. */
  briefHash: filledText,
  brief: researchBriefSchema,
  verified: z.boolean(),
  savedAt: filledText,
  /** It was used without a check, because the check itself failed. */
  verifyDegraded: z.literal(true).optional(),
  verdict: verificationVerdictSchema.optional(),
  suspension: researchSuspensionSchema.extend({ suspendedAt: filledText }).optional(),
  /** What the author did about a suspension. */
  decision: z
    .object({
      cardChanged: z.boolean(),
      decidedAt: filledText,
      approvedDeviations: z.array(researchBriefDeviationSchema).optional(),
    })
    .optional(),
});
export type ArchivedResearchBrief = z.infer<typeof archivedResearchBriefSchema>;

export interface ArchiveIo {
  read(projectPath: string, episodeId: string): Promise<ArchivedResearchBrief | undefined>;
  /** Fails when the record could not be written. */
  write(projectPath: string, record: ArchivedResearchBrief): Promise<void>;
}

export const FS_ARCHIVE_IO: ArchiveIo = {
  async read(projectPath, episodeId) {
    const fileIn = (folder: string) => join(projectPath, ".brimel", ARCHIVE, folder, RESEARCH_FILE);
    return (
      tryReadArchiveFile(fileIn(archiveDirName(episodeId)), episodeId) ??
      tryReadArchiveFile(fileIn(legacyArchiveDirName(episodeId)), episodeId)
    );
  },
  async write(projectPath, record) {
    const folder = makeHiddenFolder(projectPath, ARCHIVE, archiveDirName(record.episodeId));
    // Through the schema, which puts the fields into their order.
    const text = JSON.stringify(archivedResearchBriefSchema.parse(record), null, 2);
    atomicWriteFileSync(join(folder, RESEARCH_FILE), text);
  },
};

export function tryReadArchiveFile(file: string, expectedEpisodeId: string): ArchivedResearchBrief | undefined {
  const stored = readJsonFile(file);
  if (stored === undefined) return undefined;
  const { data: record, error } = archivedResearchBriefSchema.safeParse(stored);
  if (!record) {
    const problems = error.issues.length;
    logger.warn({ file, problems }, "writer-node: 章档案损坏 → 当无存档重查（删文件可重置）");
    return undefined;
  }
  const { episodeId } = record;
  if (episodeId !== expectedEpisodeId) {
    const entry = { file, episodeId, expectedEpisodeId };
    logger.warn(entry, "writer-node: 档案 episodeId 与请求不符（旧名折叠目录串台？）→ 当无存档重查");
    return undefined;
  }
  return record;
}

function readJsonFile(file: string): unknown {
  try {
    return parseJson(readRegularFileSync(file).toString());
  } catch {
    // Mostly there is none yet. Whatever the reason, the writer then researches anew.
    return undefined;
  }
}

/** The hash keeps ids apart that look alike without their Chinese characters. */
export function archiveDirName(episodeId: string): string {
  return `${legacyArchiveDirName(episodeId).slice(0, 64)}-${sha256(episodeId).slice(0, 8)}`;
}

/** Folders of this name are still read, never written. */
export function legacyArchiveDirName(episodeId: string): string {
  return episodeId.replace(/[^A-Za-z0-9_-]/g, "_");
}

/** The same for cards that say the same, in whatever order. */
export function computeBriefHash(chapterBrief: unknown): string {
  return `sha256:${sha256(stableStringify(chapterBrief))}`;
}

/** One text for equal values; absent members do not count. */
export function stableStringify(value: unknown): string {
  return stableJsonStringify(JSON.parse(JSON.stringify(value ?? null)));
}

function sha256(text: string): string {
  return createHash("sha256").update(text, "utf8").digest("hex");
}

/** Keeps each draft that the author is shown, beside the earlier ones. A failure costs the copy and not the run. */
export const writeDraftCheckpointArchive: ChapterChain["writeDraftCheckpointArchive"] = async (
  projectPath,
  episodeId,
  draftText,
) => {
  if (episodeId === "" || draftText.trim() === "") return undefined;
  try {
    const folder = makeHiddenFolder(projectPath, ARCHIVE, archiveDirName(episodeId));
    const numbers = readdirSync(folder).map((name) => Number(DRAFT_FILE.exec(name)?.[1] ?? 0));
    const file = `draft-v${Math.max(0, ...numbers) + 1}.md`;
    atomicWriteFileSync(join(folder, file), draftText);
    return file;
  } catch (error) {
    logger.warn(
      { episodeId, err: errorMessage(error) },
      "writer-node: draft checkpoint 草稿落章档案失败 → 继续（草稿仍在 chainSnapshot/审阅卡，下次 checkpoint 再试）",
    );
    return undefined;
  }
};

/** Where the author finds a draft that has come into no chapter; undefined when the archive does not hold it. */
export function describeArchivedDraft(projectPath: string, episodeId: string, draftText: string): string | undefined {
  const file = findArchivedDraft(projectPath, episodeId, draftText);
  return file && `写好的这一稿存在 ${file}`;
}

/** The archive's file, from the project folder on, that holds this very draft. */
function findArchivedDraft(projectPath: string, episodeId: string, draftText: string): string | undefined {
  const folder = join(".brimel", ARCHIVE, archiveDirName(episodeId));
  const holdsDraft = (name: string) => readRegularFileSync(join(projectPath, folder, name)).toString() === draftText;
  try {
    const name = readdirSync(join(projectPath, folder)).find((name) => DRAFT_FILE.test(name) && holdsDraft(name));
    return name && join(folder, name);
  } catch {
    // No draft was archived, or none can be read: the author is then told of no file.
    return undefined;
  }
}
