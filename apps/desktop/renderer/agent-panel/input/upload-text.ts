/*
 * Turns an upload's state into one text for the author, with separate wordings for images and
 * documents. For a failure the error kind is looked up first; a document whose kind has no row
 * falls back to its note, and then to a general text.
 */
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import type { UploadEntry, UploadErrorKind } from "../../store/attachments/pending-attachments";

const IMAGE_ERRORS: Partial<Record<UploadErrorKind, string>> = {
  "too-large": "agent.uploadImageStateErrorTooLarge",
  "not-image": "agent.uploadImageStateErrorType",
};

const DOCUMENT_ERRORS: Partial<Record<UploadErrorKind, string>> = {
  scanned: "agent.uploadStateErrorScanned",
  "rejected-format": "agent.uploadStateErrorRejectedFormat",
  "rejected-size": "agent.uploadStateErrorRejectedSize",
  "rejected-batch": "agent.uploadStateErrorRejectedBatch",
};

/** How far an upload is, or why it failed and what helps. */
export function uploadText({ state, variant, errorKind, note }: UploadEntry, t: Lookup): string {
  if (variant === "image") {
    if (state !== "error") return t("agent.uploadImageStateUploading");
    return t((errorKind && IMAGE_ERRORS[errorKind]) ?? "agent.uploadImageStateError");
  }
  if (state !== "error") return t(state === "uploading" ? "agent.uploadStateUploading" : "agent.uploadStateParsing");
  const key = errorKind && DOCUMENT_ERRORS[errorKind];
  // A document with the kind "too-large" has no row above, so its note is told; without a note, or
  // with an empty one, the general text is.
  return !key && note ? errorText(note, t) : t(key ?? "agent.uploadStateError");
}
