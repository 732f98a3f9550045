/*
 * Answers the page's requests about documents in a project's inbox: parse one, attach one with the
 * description already known for its text, or store a new description. Each request is coerced, its
 * place checked, and its text obtained from the shared reading function before the cache is
 * touched. Descriptions are looked up by the hash of the text and then by likeness, so they
 * survive renaming and small edits. The cache also records which Markdown files were made from
 * which documents, and the reading relies on that before it replaces one. Changes to the cache run
 * under a lock for each project.
 */
import {
  type AttachmentDescriptionAnswer,
  type InboxAttachmentAnswer,
  type InboxDocumentAnswer,
  type InboxFileRefusal,
  isRecord,
  trimmed,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { contentHashOf } from "../../ground/content-hash";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { Research } from "../research/research";
import { type AttachmentEntry, createAttachmentMeta } from "./attachment-meta";
import { createAttachmentReading, normalizeInboxFilePath, type ReadAttachment } from "./read-attachment";
import { findSimilarEntry } from "./similar-entry";

export interface InboxAttachmentChannelsNeeds {
  research: Pick<Research, "parseDocumentToMarkdown">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

/**
 * Likeness is judged by this much of the beginning. Two texts that differ only after it have
 * different hashes but equal samples, so they can match as similar, not as exact.
 */
const ATTACHMENT_SAMPLE_MAX_CHARS = 8000;
const INBOX_ONLY_ERROR = "仅支持 inbox/ 内文件（filePath 需为 inbox/ 下的项目相对路径）。";
const NO_FILE_NAMED = "参数无效：需要 projectPath 与 filePath（inbox 内项目相对路径）。";
const NO_DESCRIPTION = "参数无效：需要 projectPath、filePath 与非空 description。";

/** Documents that come with a message. */
export function registerInboxAttachmentIpc(channels: DesktopChannels, needs: InboxAttachmentChannelsNeeds): void {
  const { research, allowedPaths, log } = needs;
  // The lock's queues live inside this object. A second one for the same projects would not wait
  // for the first, and one could overwrite what the other saved.
  const attachmentMeta = createAttachmentMeta(log);
  const { loadAttachmentMeta, saveAttachmentMeta, withAttachmentMetaLock } = attachmentMeta;
  const deriveInboxMaterial = createAttachmentReading({ ...needs, ...research, attachmentMeta });

  /** Throws for a project that pages may not see. */
  const locate = (input: InboxInput, problem: string) => {
    const { projectPath, filePath } = input;
    if (!projectPath || !filePath) return refuse(problem);
    // Comes before the file path is looked at, so a project out of bounds throws even when the
    // path is bad too.
    allowedPaths.assertSafePath(projectPath);
    const inboxPath = normalizeInboxFilePath(filePath);
    return inboxPath ? { ok: true as const, projectPath, filePath: inboxPath } : refuse(INBOX_ONLY_ERROR);
  };

  channels.answer("project:parse-inbox-doc", async (input): Promise<InboxDocumentAnswer> => {
    const place = locate(coerceInboxInput(input), NO_FILE_NAMED);
    if (!place.ok) return place;
    // Parses even when the Markdown file is newer than the document. If the author has edited that
    // file, the answer is a refusal, not the edited text.
    const read = await deriveInboxMaterial(place.projectPath, place.filePath, { reparseStaleOnly: false });
    if (!read.ok) return read;
    const { pointerRelPath: markdownPath, preview, via = "direct-read", notes } = read;
    return { ok: true, markdownPath, preview, via, notes };
  });

  channels.answer("project:resolve-inbox-attachment", async (input): Promise<InboxAttachmentAnswer> => {
    const place = locate(coerceInboxInput(input), NO_FILE_NAMED);
    if (!place.ok) return place;
    const { projectPath, filePath } = place;
    // A Markdown file at least as new as its document serves as it is, the author's edits
    // included.
    const read = await deriveInboxMaterial(projectPath, filePath, { reparseStaleOnly: true });
    if (!read.ok) return read;
    const text = textFacts(read);

    // Loading, changing and saving happen in one turn, or a description stored in between would be
    // lost. The slow parsing is done before, outside the lock.
    const { entry, reused } = await withAttachmentMetaLock(projectPath, () => {
      const stored = loadAttachmentMeta(projectPath);
      // `via` is missing when the text was there already. Such a text gets no record, since it may
      // be the author's, and a record would allow it to be replaced.
      const entries = read.via && read.derivedOf ? withTextMade(stored, text.contentHash, read.derivedOf) : stored;
      // Entries without description only record a made text. Matching one would report a reuse
      // with nothing to reuse.
      const described = entries.filter(({ description }) => description);
      const exact = described.find(({ contentHash }) => contentHash === text.contentHash);
      const entry = exact ?? findSimilarEntry(described, text.sample);
      if (entry) {
        const derivedOf = read.derivedOf ?? entry.derivedOf;
        // Changes the entry inside `entries`, so the save below includes it. A similar match takes
        // over the new hash and sample but keeps its description and time; the next request for
        // this text is then exact.
        Object.assign(entry, exact ? {} : text, { lastSeenPath: filePath, derivedOf });
      }
      // `withTextMade` returns a new array, so a different identity means there is a record to
      // save. A failed save does not spoil the answer.
      if (entry || entries !== stored) saveAttachmentMeta(projectPath, entries);
      if (!entry) return { reused: false as const };
      return { entry, reused: exact ? ("exact" as const) : ("similar" as const) };
    });
    return {
      ok: true,
      contentHash: text.contentHash,
      mtime: read.mtimeMs,
      preview: read.preview,
      derivedPath: read.pointerRelPath,
      reused,
      ...(entry?.description ? { description: entry.description } : {}),
      ...(entry?.generatedAt ? { describedAt: entry.generatedAt } : {}),
      ...(read.notes.length > 0 ? { notes: read.notes } : {}),
    };
  });

  channels.answer("project:store-attachment-description", async (given): Promise<AttachmentDescriptionAnswer> => {
    const input = coerceInboxInput(given);
    const { description, capturedMtime } = input;
    if (!description) return refuse(NO_DESCRIPTION);
    const place = locate(input, NO_DESCRIPTION);
    if (!place.ok) return place;
    const { projectPath, filePath } = place;
    const read = await deriveInboxMaterial(projectPath, filePath, { reparseStaleOnly: true });
    if (!read.ok) return refuse(read.error);
    // Compares the time of the attachment, not of its Markdown file. With 1000 captured, 1000
    // passes and 1001 is refused; without a captured time nothing is compared.
    if (capturedMtime !== undefined && read.mtimeMs > capturedMtime) return refuse("文件已变更，描述已过时");

    // Never what the page says: the description would be found for another text.
    const text = textFacts(read);
    const described = { lastSeenPath: filePath, description, generatedAt: Date.now(), ...text };
    const isSaved = await withAttachmentMetaLock(projectPath, () => {
      const entries = loadAttachmentMeta(projectPath);
      // An entry without description is passed over even when its hash matches: it stays as the
      // record that lets the made text be replaced.
      const known = entries.find((entry) => entry.description && entry.contentHash === text.contentHash);
      if (known) Object.assign(known, described);
      else entries.push(newEntry(described, read.derivedOf));
      return saveAttachmentMeta(projectPath, entries);
    });
    return isSaved
      ? { ok: true, contentHash: text.contentHash }
      : refuse("附件描述缓存写入失败（缓存可再生，重新挂载附件时会重新生成描述）。");
  });
}

/** A text that was just made may be replaced when its document changes: each document has an entry for that alone. */
function withTextMade(entries: readonly AttachmentEntry[], contentHash: string, derivedOf: string): AttachmentEntry[] {
  // Drops the document's earlier record and keeps every described entry, even one from the same
  // document. Parsing a.docx three times thus leaves one record, with the latest hash.
  const others = entries.filter((entry) => entry.description || entry.derivedOf !== derivedOf);
  const made = { contentHash, lastSeenPath: derivedOf, description: "", generatedAt: 0, sample: "" };
  return [...others, newEntry(made, derivedOf)];
}

/** In the order in which the file has the fields. */
const newEntry = (
  { contentHash, lastSeenPath, ...rest }: Omit<AttachmentEntry, "derivedOf">,
  derivedOf: string | null,
): AttachmentEntry => ({
  contentHash,
  lastSeenPath,
  derivedOf,
  description: rest.description,
  generatedAt: rest.generatedAt,
  sample: rest.sample,
});

/**
 * The hash covers the whole text, the sample just its beginning.
 */
const textFacts = ({ content }: ReadAttachment) => ({
  contentHash: contentHashOf(content),
  sample: content.slice(0, ATTACHMENT_SAMPLE_MAX_CHARS),
});

const refuse = (error: string): InboxFileRefusal => ({ ok: false, error });

interface InboxInput {
  projectPath: string;
  filePath: string;
  description: string;
  capturedMtime?: number;
}

/**
 * Input that is not a record counts as one without fields, so the request ends in a refusal. A
 * captured time that is NaN or infinite is left out, as if none was given.
 */
function coerceInboxInput(input: unknown): InboxInput {
  const given = isRecord(input) ? input : {};
  const { capturedMtime } = given;
  return {
    projectPath: trimmed(given.projectPath),
    filePath: trimmed(given.filePath),
    description: trimmed(given.description),
    ...(typeof capturedMtime === "number" && Number.isFinite(capturedMtime) ? { capturedMtime } : {}),
  };
}
