/** A saved version of a project, as the author sees it on the timeline. */
export interface CommitRecord {
  oid: string;
  parents: string[];
  message: string;
  /** The author's name. */
  author: string;
  /** In seconds since 1970. */
  timestamp: number;
  tag?: string;
}

export interface ChangedFile {
  /** From the root of the repository on, separated by "/". It can be a folder, whose content then changed. */
  filepath: string;
  status: "added" | "deleted" | "modified";
}
