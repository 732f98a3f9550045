/** A document of the project's "inbox" folder. */
export interface InboxFileRequest {
  projectPath: string;
  /** From the project folder on. */
  filePath: string;
}

export interface InboxFileRefusal {
  ok: false;
  /** For the author. */
  error: string;
  /** A PDF that only holds pictures of its pages. */
  kind?: "scanned";
}

/** A document that was just put into the inbox. */
export type InboxDocumentAnswer =
  | {
      ok: true;
      /** The file that holds its text: itself, or the Markdown made from it. */
      markdownPath: string;
      preview: string;
      /** The road by which the text was read. */
      via: string;
      /** What the parser remarked. */
      notes: string[];
    }
  | InboxFileRefusal;

/** A document as a message can carry it. */
export type InboxAttachmentAnswer =
  | {
      ok: true;
      contentHash: string;
      /** Of the document, in epoch milliseconds. */
      mtime: number;
      /** The beginning of its text; empty when that is not UTF-8. */
      preview: string;
      /** The file that holds its text: itself, or the Markdown made from it. */
      derivedPath: string;
      /** Whether the description is that of the same text, or of one much like it. */
      reused: "exact" | "similar" | false;
      description?: string;
      describedAt?: number;
      /** What the parser remarked. */
      notes?: string[];
    }
  | InboxFileRefusal;

export interface AttachmentDescriptionRequest extends InboxFileRequest {
  description: string;
  /** The document's time when the description was begun: one that was changed since keeps none. */
  capturedMtime?: number;
}

export type AttachmentDescriptionAnswer = { ok: true; contentHash: string } | InboxFileRefusal;
