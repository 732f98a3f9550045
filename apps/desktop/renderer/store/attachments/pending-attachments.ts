import type { MessageAttachment } from "@tessary/shared-contracts";
import type { GetState, SetState } from "../create-slice";
import { withoutKey } from "../keyed-records";

/** A file on its way to the next message, as its chip shows it. */
export interface UploadEntry {
  state: "uploading" | "parsing" | "ready" | "error";
  label: string;
  /** Missing for documents. */
  variant?: "image";
  errorKind?: UploadErrorKind;
  /** What the parser remarked first, or why it refused the document. */
  note?: string;
  /** The picture itself, for as long as its chip or its message is listed. */
  thumbDataUrl?: string;
}

export type UploadErrorKind =
  /** A PDF that only holds pictures of its pages. */
  "scanned" | "rejected-format" | "rejected-size" | "rejected-batch" | "not-image" | "decode-failed" | "too-large";

export interface PendingAttachmentsFields {
  /** What the next message carries. */
  pendingAttachments: MessageAttachment[];
  /** By upload id until the file is ready, then by the id of its attachment. */
  attachmentUploadStates: Record<string, UploadEntry>;
}

export interface PendingAttachmentActions {
  /** One of the same type and id is there already: nothing changes. */
  addAttachment(attachment: MessageAttachment): void;
  removeAttachment(attachmentId: string): void;
  /** Closes the chip of a file that is not ready. Its upload stops at the next step. */
  removeAttachmentUpload(uploadId: string): void;
}

export const createPendingAttachmentActions = (set: SetState): PendingAttachmentActions => ({
  addAttachment: (attachment) => set((state) => withAttachment(state, attachment)),
  removeAttachment: (attachmentId) =>
    set((state) => ({
      pendingAttachments: state.pendingAttachments.filter(({ id }) => id !== attachmentId),
      attachmentUploadStates: withoutKey(state.attachmentUploadStates, attachmentId),
    })),
  removeAttachmentUpload: (uploadId) =>
    set((state) => ({ attachmentUploadStates: withoutKey(state.attachmentUploadStates, uploadId) })),
});

function withAttachment<State extends Pick<PendingAttachmentsFields, "pendingAttachments">>(
  state: State,
  attachment: MessageAttachment,
) {
  const isPending = state.pendingAttachments.some(({ id, type }) => id === attachment.id && type === attachment.type);
  return isPending ? state : { pendingAttachments: [...state.pendingAttachments, attachment] };
}

export interface UploadChips {
  /** Answers the upload's id. */
  begin(entry: UploadEntry): string;
  /** False once the author has closed the chip: then the file is not wanted any more. */
  exists(uploadId: string): boolean;
  /** A closed chip stays closed. */
  change(uploadId: string, change: Partial<UploadEntry>): void;
  /** The file goes with the next message, and its chip from now on by the attachment's id. */
  finish(uploadId: string, attachment: MessageAttachment, entry: UploadEntry): void;
}

export const createUploadChips = (set: SetState, get: GetState): UploadChips => ({
  begin(entry) {
    const uploadId = `upload-${crypto.randomUUID()}`;
    set((state) => ({ attachmentUploadStates: { ...state.attachmentUploadStates, [uploadId]: entry } }));
    return uploadId;
  },

  exists: (uploadId) => Object.hasOwn(get().attachmentUploadStates, uploadId),

  change: (uploadId, change) =>
    set((state) => {
      const entry = state.attachmentUploadStates[uploadId];
      if (!entry) return state;
      return { attachmentUploadStates: { ...state.attachmentUploadStates, [uploadId]: { ...entry, ...change } } };
    }),

  finish: (uploadId, attachment, entry) =>
    set((state) => {
      if (!Object.hasOwn(state.attachmentUploadStates, uploadId)) return state;
      const others = withoutKey(state.attachmentUploadStates, uploadId);
      return { ...withAttachment(state, attachment), attachmentUploadStates: { ...others, [attachment.id]: entry } };
    }),
});
