/*
 * Brings documents into the project's inbox and on into the next message, with a chip that shows
 * how far each has come. An upload begins its chips, imports the files, pairs the resulting paths
 * with the chips and attaches the documents one after another; a document already in the inbox
 * goes straight to `attach`. The attachment is added as soon as it is parsed, and a description
 * may follow later. Project and chip can vanish during any await, so the steps check them again
 * before they change the message.
 */
import { errorMessage, type InboxAttachmentAnswer, type MessageAttachment } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { baseName, normalizePath, normalizeRelativePath } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import { createQueue } from "../queue";
import { useToastStore } from "../toasts";
import {
  dialogueModelRefFromConfig,
  generateAttachmentDescription,
  shouldSkipAttachmentDescription,
} from "./describe-attachment";
import { INBOX_UPLOAD_EXTENSIONS } from "./inbox-files";
import { classifyImportRejections, type ImportRejections, pairUploads } from "./pair-uploads";
import { createUploadChips } from "./pending-attachments";

export interface InboxUploadActions {
  /** Copies documents into the project's inbox and adds them to the next message. Their chips tell of failures. */
  uploadInboxFiles(files: readonly File[]): Promise<void>;
  /** Adds a document that lies in the inbox already. `rel`: from the project folder on. */
  attachInboxMaterial(rel: string, name: string): Promise<void>;
}

type FileAttachment = Extract<MessageAttachment, { type: "file" }>;

/** A document on its way into the message of one project. */
interface Arrival {
  /**
   * Key of the chip until `finish` files it under the attachment's id.
   */
  uploadId: string;
  label: string;
  /**
   * From the project folder on, as in "inbox/大纲.md".
   */
  filePath: string;
  projectPath: string;
  /**
   * Made when the action starts and asked again after each wait, so that nothing reaches the
   * message of a project opened since.
   */
  isStillOpen(): boolean;
}

/** For the leader, who reads it in place of the text. */
const NON_UTF8_ATTACHMENT_ADVISORY =
  "是非 UTF-8 编码文件（如 GBK）——请先转码为 UTF-8 再上传，或让 Agent 用 parse_document 尝试。";

/**
 * Names that one rejection text lists; further ones are left out of it without a hint.
 */
const MAX_NAMES = 5;

export const createInboxUploadActions: CreateSlice<InboxUploadActions> = (set, get, desktop) => {
  const chips = createUploadChips(set, get);
  const descriptions = createQueue();

  return {
    async uploadInboxFiles(files) {
      const projectPath = get().currentProject?.path;
      if (!projectPath || files.length === 0) return;
      // Taken together with `projectPath`, before the first await, so both speak of the same
      // project.
      const isStillOpen = stillOpen(get);
      // Each file gets its chip before anything is copied, even one that will be refused.
      const uploads = files.map((file) => ({
        id: chips.begin({ state: "uploading", label: file.name }),
        label: file.name,
        source: desktop.pathForFile(file),
      }));
      // Without a path there is nothing to copy from. Such a file fails here and is kept out of
      // `sent`, or the pairing could give it another file's copy.
      for (const { id, source } of uploads) if (!source) chips.change(id, { state: "error" });

      const sent = uploads.filter(({ source }) => source);
      const { imported, rejected } = await importToInbox(
        projectPath,
        sent.map(({ source }) => source),
      );
      if (!isStillOpen()) return;
      const rejections = classifyImportRejections(rejected);
      tellOfRejections(rejections);
      // Needs the rejections first: refused uploads are set aside before the rest are matched with
      // paths. After a failed import both lists are empty, so all of `sent` lands in `failed`
      // without an `errorKind`.
      const { pairs, failed } = pairUploads(sent, imported, rejections);
      for (const { upload, errorKind } of failed) chips.change(upload.id, { state: "error", errorKind });
      for (const { path: filePath, upload } of pairs) {
        const label = upload?.label ?? baseName(filePath);
        // A path that no upload is left for is attached all the same, under its own base name and
        // with a new chip.
        const uploadId = upload?.id ?? chips.begin({ state: "parsing", label });
        // Awaited one by one, so the attachments join the message in the order of `pairs`.
        await attach({ uploadId, label, filePath, projectPath, isStillOpen });
        if (!isStillOpen()) return;
      }
    },

    async attachInboxMaterial(filePath, label) {
      const projectPath = get().currentProject?.path;
      if (!projectPath) return;
      const uploadId = chips.begin({ state: "parsing", label });
      await attach({ uploadId, label, filePath, projectPath, isStillOpen: stillOpen(get) });
    },
  };

  // Does not throw: a failed import answers two empty lists, which the caller turns into failed
  // chips. With no sources the desktop is not asked.
  async function importToInbox(projectPath: string, sources: string[]) {
    if (sources.length === 0) return { imported: [], rejected: [] };
    try {
      const answer = await desktop.importFiles(projectPath, "inbox", sources, INBOX_UPLOAD_EXTENSIONS);
      // The answer is either a bare list of paths, meaning nothing was refused, or an object with
      // both lists.
      const { imported, rejected } = Array.isArray(answer) ? { imported: answer, rejected: [] } : answer;
      return { imported: imported.map(normalizeRelativePath), rejected };
    } catch (error) {
      console.warn("[uploadInboxFiles]", errorMessage(error));
      return { imported: [], rejected: [] };
    }
  }

  // Joins up to three texts, one for each kind of refusal, into a single toast.
  function tellOfRejections({ format, tooLarge, batchLimit }: ImportRejections) {
    const locale = get().resolvedLocale;
    const listed = (names: readonly string[]) =>
      names.slice(0, MAX_NAMES).join(translate(locale, "common.listSeparator"));
    // An empty list instead of an empty text: `flat` drops it, so a kind without names adds no
    // separator.
    const tell = (key: string, names: readonly string[]) =>
      names.length === 0 ? [] : translate(locale, `agent.${key}`, { names: listed(names) });
    const texts = [
      tell("uploadRejectedFormat", format),
      tell("uploadRejectedTooLarge", tooLarge),
      tell("uploadRejectedBatchLimit", batchLimit),
    ].flat();
    if (texts.length > 0) useToastStore.getState().showToast(texts.join("；"), "warning", 5000);
  }

  // The shared last stretch of both actions. It ends in one of three ways: the file is no longer
  // wanted and nothing changes, the chip shows an error, or the attachment is pending.
  async function attach({ uploadId, label, filePath, projectPath, isStillOpen }: Arrival) {
    chips.change(uploadId, { state: "parsing" });
    // A rejected call takes the same path as a document that the parser refused, so one bad file
    // does not stop the loop over the others.
    const document = await desktop
      .resolveInboxAttachment({ projectPath, filePath })
      .catch((error): InboxAttachmentAnswer => ({ ok: false, error: errorMessage(error) }));
    // The parser may take long; by now the author may have closed the chip or opened another
    // project.
    if (!isStillOpen() || !chips.exists(uploadId)) return;
    if (!document.ok) {
      const { error: note, kind } = document;
      // Only "scanned" is passed on as a kind; for other failures the chip has just the note.
      chips.change(uploadId, { state: "error", note, ...(kind === "scanned" && { errorKind: kind }) });
      return;
    }
    const { derivedPath, mtime, description, describedAt, notes = [] } = document;
    // No preview but a remark from the parser: the advisory takes the text's place. With neither,
    // the attachment has no `preview` at all.
    const preview = document.preview || (notes.length > 0 ? NON_UTF8_ATTACHMENT_ADVISORY : undefined);
    const attachment: FileAttachment = {
      type: "file",
      id: derivedPath,
      label,
      fileMtime: mtime,
      ...(preview && { preview }),
      ...(description && { description, describedAt }),
    };
    // Adds the attachment and moves the chip from the upload's id to `derivedPath` in one update.
    // The label stays the picked name, even where the copy is called "大纲-1.md".
    chips.finish(uploadId, attachment, { state: "ready", label, ...(notes[0] && { note: notes[0] }) });
    // Not awaited, so neither the next file nor the caller waits for the model.
    if (!description) void descriptions(() => describe(attachment, projectPath, isStillOpen));
  }

  /** The message may go before the description is there; then it goes without. */
  async function describe({ id, fileMtime }: FileAttachment, projectPath: string, isStillOpen: () => boolean) {
    const isIt = (attachment: MessageAttachment) => attachment.type === "file" && attachment.id === id;
    // Asked before reading, after reading and after the model's answer, since the message may be
    // sent or the attachment removed during each wait.
    const isAwaited = () => isStillOpen() && get().pendingAttachments.some(isIt);
    if (!isAwaited()) return;
    const content = await readInboxMaterialText(projectPath, id);
    // Null after a failed read, and empty for an empty file: neither is worth a request.
    if (!content || !isAwaited() || shouldSkipAttachmentDescription(content)) return;
    const modelRef = dialogueModelRefFromConfig(get().modelConfig);
    const description = await generateAttachmentDescription(desktop, { modelRef, content });
    if (!description || !isAwaited()) return;
    // Maps the list as it is now, not as it was before the request, so that attachments added or
    // removed meanwhile stay so.
    set(({ pendingAttachments }) => ({
      pendingAttachments: pendingAttachments.map((attachment) =>
        isIt(attachment) ? { ...attachment, description, describedAt: Date.now() } : attachment,
      ),
    }));
    // Only for the next time that this document is attached.
    desktop
      .storeAttachmentDescription({ projectPath, filePath: id, description, capturedMtime: fileMtime })
      .catch((error) => console.warn("[attachment] description not kept:", errorMessage(error)));
  }

  // Null on any failure: a description is an extra, and the attachment stays as it is without one.
  async function readInboxMaterialText(projectPath: string, rel: string): Promise<string | null> {
    try {
      return await desktop.readFile(`${normalizePath(projectPath)}/${normalizeRelativePath(rel)}`);
    } catch {
      return null;
    }
  }
};
