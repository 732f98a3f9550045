/** A file or folder of a listing. */
export interface FolderEntry {
  name: string;
  /** From the listed folder on, beginning with "/". */
  path: string;
  isDir: boolean;
  /** What a folder holds; empty where the listing ends. */
  children?: FolderEntry[];
}

/** What the author has typed and not saved, or could not: somebody else changed the file, or it cannot be written. */
export interface UnsavedText {
  /** From the project folder on, beginning with "/". */
  path: string;
  text: string;
  /** The file still holds what the author wrote this over: nobody needs to be asked which text is to stay. */
  isFileUntouched?: true;
}

export interface SearchHit {
  /** From the project folder on, with the separators of the platform. */
  path: string;
  /** Counted from 1. */
  line: number;
  /** Where in the line the match begins, counted from 1. */
  column: number;
  /** The line without the white space around it. */
  text: string;
  /** The match in it. */
  match: { start: number; end: number };
}

/** The folders of a project that pages may save pictures into. */
export const ALLOWED_IMAGE_DIRS = ["temp/images/generation", "assets/images", "inbox/images"] as const;
export type ImageDirectory = (typeof ALLOWED_IMAGE_DIRS)[number];

export interface ImageSaveRequest {
  directory: ImageDirectory;
  /** The picture's bytes in Base64. */
  b64Json: string;
  mimeType?: string;
  fileName?: string;
  /** Tells the pages of the new file. */
  notify?: boolean;
}

export interface SavedImage {
  /** From the project folder on, without a leading "/". */
  relativePath: string;
  fullPath: string;
  fileName: string;
}

export interface FileImport {
  /** The new files and folders, from the project folder on, beginning with "/". */
  imported: string[];
  /** One text for each refused item: its name, and after it the limit that it broke, if it was one. */
  rejected: string[];
}
