/** The open project as the window keeps it. `path` is its identity and compared letter for letter. */
export interface ProjectRecord {
  path: string;
  name: string;
  type: "novel" | "script";
  /** The project's id in the registry. */
  projectId?: string;
  logline?: string;
  synopsis?: string;
  genre?: string;
  theme?: string;
  writingStyle?: string;
  tone?: string;
  coverImage?: string;
  /** On the shelf: its folder is no longer where it was. */
  missing?: boolean;
}
