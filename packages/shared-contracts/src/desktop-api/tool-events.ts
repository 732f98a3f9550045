/** What became of a project document that could not be read as it was. */
export interface ProjectQuarantine {
  /** Where the damaged file lies now; null when it could not be backed up and is still in its place. */
  backupPath: string | null;
  /** The message of the reader or of the check that refused the file. */
  reason: string;
  /** The project opened again with what could be saved of the file. */
  recovered: boolean;
}

/**
 * What the main process tells the pages about a project's folder and about itself. A `path` is relative to the project
 * folder, with or without a leading "/". Pages keep an event only when its `projectPath` is the project they have open.
 */
export type ToolEvent =
  /**
   * `paths` holds every path of a burst of changes, in the order of their first change, and `path` the first of them.
   * Without any, every file may have changed: the folder was away, or another took its place.
   */
  | { type: "file:changed"; projectPath: string; path: string; paths?: string[] }
  | { type: "chapter:changed"; projectPath: string; chapterId: string }
  /** The project document was saved. */
  | { type: "outline:changed"; projectPath: string }
  | { type: "memory:changed"; projectPath: string }
  | { type: "image:created"; projectPath: string; paths: string[] }
  | { type: "git:changed"; projectPath?: string }
  /** Shown whatever project is open. */
  | ({ type: "project:quarantined"; projectPath: string } & ProjectQuarantine)
  /**
   * The database of the whole program. This start has mended it and kept the damaged one as `damagedFile`; without that the
   * next start will.
   */
  | { type: "database:damaged"; damagedFile?: string }
  | { type: "tessary:indexed"; kind: "asset_cards"; projectPath: string; count: number; status: "success" }
  | {
      type: "tessary:indexed";
      kind: "asset_cards";
      projectPath: string;
      count: number;
      status: "error";
      message: string;
    }
  /** The Word file that the author has picked is a long one. */
  | { type: "docx:converting"; projectPath: string; name: string }
  | { type: "style_input_requested"; projectPath: string; prompt?: string }
  /** The command-line agent refuses the login of these keys. Shown whatever project is open. */
  | { type: "cli:auth-dead"; keys: { keyId: string; keyName: string }[] }
  /** The command-line text agent fell back to another way of working. Shown whatever project is open. */
  | { type: "cli:text-agent-fallback" };
