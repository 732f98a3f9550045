/*
 * Lists the pictures in the project's asset folder. One call reads the folder as a tree of
 * entries, which is then flattened depth first, with the order of the entries kept.
 */
import type { BrimelDesktop, FolderEntry } from "@tessary/shared-contracts";
import { ASSETS_DIR } from "../../asset-library/asset-list";
import { normalizePath, normalizeRelativePath } from "../../store/project/project-paths";

const IMAGE_RE = /\.(png|jpe?g|webp|gif|svg)$/i;

export interface ProjectFile {
  name: string;
  /** From the project folder on. */
  rel: string;
}

/** The project's own pictures; none when their folder cannot be read. */
export async function listProjectImages(desktop: BrimelDesktop, projectPath: string): Promise<ProjectFile[]> {
  try {
    return flattenAssetImages(await desktop.readDirectory(`${normalizePath(projectPath)}/${ASSETS_DIR}`));
  } catch (error) {
    console.warn("[listProjectImages]", error);
    return [];
  }
}

export function flattenAssetImages(entries: readonly FolderEntry[]): ProjectFile[] {
  return entries.flatMap(({ name, path, isDir, children = [] }) => {
    if (isDir) return flattenAssetImages(children);
    // The ending of the name decides, in capitals or not: "Lamp.PNG" is taken, "notes.md" dropped.
    // ASSETS_DIR goes in front because `rel` starts at the project folder.
    return IMAGE_RE.test(name) ? [{ name, rel: `${ASSETS_DIR}/${normalizeRelativePath(path || name)}` }] : [];
  });
}
