import type { BrimelDesktop, FolderEntry } from "@tessary/shared-contracts";
import { normalizePath, normalizeRelativePath } from "../project/project-paths";

/** The documents that a message can carry. */
export const INBOX_UPLOAD_EXTENSIONS = [".txt", ".md", ".markdown", ".docx", ".pdf"];
/** The same for a file picker. */
export const INBOX_UPLOAD_ACCEPT = INBOX_UPLOAD_EXTENSIONS.join(",");

const INBOX_FILE = /\.(txt|md|markdown|docx|pdf)$/i;

export interface InboxFile {
  name: string;
  /** From the project folder on. */
  rel: string;
}

/** What lies in the project's inbox and can go with a message. */
export async function listInboxFiles(desktop: BrimelDesktop, projectPath: string): Promise<InboxFile[]> {
  try {
    return flattenInboxMaterials(await desktop.readDirectory(`${normalizePath(projectPath)}/inbox`));
  } catch (error) {
    console.warn("[listInboxFiles]", error);
    return [];
  }
}

/** A document stands for the Markdown that was made from it. */
export function flattenInboxMaterials(entries: readonly FolderEntry[]): InboxFile[] {
  const files = filesIn(entries);
  const paths = new Set(files.map(({ rel }) => rel.toLowerCase()));
  return files.filter(({ rel }) => {
    const [, stem] = /^(.*)\.md$/.exec(rel.toLowerCase()) ?? [];
    return stem === undefined || !(paths.has(`${stem}.docx`) || paths.has(`${stem}.pdf`));
  });
}

const filesIn = (entries: readonly FolderEntry[]): InboxFile[] =>
  entries.flatMap(({ name, path, isDir, children = [] }) => {
    if (isDir) return filesIn(children);
    return INBOX_FILE.test(name) ? [{ name, rel: `inbox/${normalizeRelativePath(path)}` }] : [];
  });
