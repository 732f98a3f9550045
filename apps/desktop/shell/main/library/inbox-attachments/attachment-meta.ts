import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { atomicWriteFileSync, makeHiddenFolder } from "@tessary/desktop-agent";
import { errorMessage, isRecord, parseJson, recordOf, textIn } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { createWorkQueues } from "../../ground/work-queues";

const ATTACHMENT_META_FILENAME = "attachment-meta.json";

/** What a model once wrote about a document. It is found again by the document's text, whatever that is called. */
export interface AttachmentEntry {
  contentHash: string;
  lastSeenPath: string;
  /** The document from which the system made the text, or null when it is the author's own file. */
  derivedOf: string | null;
  description: string;
  /** In epoch milliseconds; 0 when unknown. */
  generatedAt: number;
  /** The beginning of the text. */
  sample: string;
}

export type AttachmentMeta = ReturnType<typeof createAttachmentMeta>;

/** The descriptions of a project's attachments. Losing them costs no more than having them written again. */
export function createAttachmentMeta(log: Logger) {
  const inflightChanges = createWorkQueues();
  return {
    loadAttachmentMeta(projectDir: string): AttachmentEntry[] {
      try {
        return parseAttachmentMetaJson(readFileSync(join(projectDir, ".brimel", ATTACHMENT_META_FILENAME), "utf8"));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
          log.warn({ err: errorMessage(error), projectDir }, "attachment-meta: read failed — degrading to empty cache");
        }
        return [];
      }
    },

    saveAttachmentMeta(projectDir: string, entries: readonly AttachmentEntry[]): boolean {
      try {
        const file = join(makeHiddenFolder(projectDir), ATTACHMENT_META_FILENAME);
        atomicWriteFileSync(file, JSON.stringify({ entries }, null, 2));
        return true;
      } catch (error) {
        const err = errorMessage(error);
        log.warn({ err, projectDir }, "attachment-meta: write failed — cache not persisted (regenerable)");
        return false;
      }
    },

    /** For whoever reads the descriptions and writes them back. */
    withAttachmentMetaLock: <Result>(projectDir: string, change: () => Result): Promise<Result> =>
      inflightChanges(resolve(projectDir), async () => change()),
  };
}

function parseAttachmentMetaJson(json: string): AttachmentEntry[] {
  const entries = recordOf(parseJson(json))?.entries;
  if (!Array.isArray(entries)) return [];
  return entries.filter(isRecord).flatMap((entry): AttachmentEntry[] => {
    const { contentHash, lastSeenPath, derivedOf, generatedAt } = entry;
    if (typeof contentHash !== "string" || typeof lastSeenPath !== "string") return [];
    return [
      {
        contentHash,
        lastSeenPath,
        derivedOf: typeof derivedOf === "string" ? derivedOf : null,
        description: textIn(entry.description),
        generatedAt: typeof generatedAt === "number" && Number.isFinite(generatedAt) ? generatedAt : 0,
        sample: textIn(entry.sample),
      },
    ];
  });
}
