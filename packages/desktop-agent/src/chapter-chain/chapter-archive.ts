import { createHash } from "node:crypto";
import { join } from "node:path";
import {
  nonEmptyText,
  parseJson,
  researchBriefDeviationSchema,
  researchBriefSchema,
  researchSuspensionSchema,
  stableJsonStringify,
  verificationVerdictSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { archiveDirName, CHAPTER_ARCHIVE, legacyArchiveDirName } from "../chapter-candidates/draft-archive";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";

const RESEARCH_FILE = "research-brief.json";

/** What the writer found out for a chapter, and how far it was checked. */
export const archivedResearchBriefSchema = z.object({
  episodeId: nonEmptyText,
  /** Of the chapter card that the research was made for. */
  briefHash: nonEmptyText,
  brief: researchBriefSchema,
  verified: z.boolean(),
  savedAt: nonEmptyText,
  /** It was used without a check, because the check itself failed. */
  verifyDegraded: z.literal(true).optional(),
  verdict: verificationVerdictSchema.optional(),
  suspension: researchSuspensionSchema.extend({ suspendedAt: nonEmptyText }).optional(),
  /** What the author did about a suspension. */
  decision: z
    .object({
      cardChanged: z.boolean(),
      decidedAt: nonEmptyText,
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
    const fileIn = (folder: string) => join(projectPath, ".brimel", CHAPTER_ARCHIVE, folder, RESEARCH_FILE);
    return (
      tryReadArchiveFile(fileIn(archiveDirName(episodeId)), episodeId) ??
      tryReadArchiveFile(fileIn(legacyArchiveDirName(episodeId)), episodeId)
    );
  },
  async write(projectPath, record) {
    const folder = makeHiddenFolder(projectPath, CHAPTER_ARCHIVE, archiveDirName(record.episodeId));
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
