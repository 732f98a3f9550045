import { normalizePath, normalizeRelativePath } from "../../store/project/project-paths";

const MARKDOWN_EXT = ".md";

/** Events name their files inside the project folder, with or without a leading "/", or by their full paths. */
export function pathInProject(path: string, projectPath: string): string {
  const folder = normalizePath(projectPath).replace(/\/+$/, "");
  const slashed = normalizePath(path);
  return slashed.startsWith(`${folder}/`) ? slashed.slice(folder.length + 1) : normalizeRelativePath(slashed);
}

export function isChapterMarkdownPath(path: string, projectPath: string): boolean {
  const relativePath = pathInProject(path, projectPath);
  return relativePath.startsWith("chapters/") && relativePath.toLowerCase().endsWith(MARKDOWN_EXT);
}
