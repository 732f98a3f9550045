import type { AppState } from "../../store/app-store";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { normalizePath, sameProjectPath } from "../../store/project/project-paths";
import type { ChapterDiff, PassageDiff } from "../records";

type Project = Pick<AppState, "currentProject">;
type Manuscript = Project & Pick<AppState, "novelChapters">;

/** The file of a chapter; without a chapter a file of that name among the chapters. */
export function resolveChapterFilePath(
  { currentProject, novelChapters }: Manuscript,
  chapterId: string | undefined,
  fileName?: string,
): string | undefined {
  if (!currentProject) return undefined;
  const chapter = chapterId ? novelChapters.find(({ id }) => id === chapterId) : undefined;
  const name = chapterId ? `${chapterId}.md` : fileName;
  const file = chapter?.sections[0]?.contentFile || (name && `chapters/${name}`);
  return file ? normalizePath(`${currentProject.path}/${file}`) : undefined;
}

/** A tool names files by their full path or from the project folder. */
export function resolveFileTabPath({ currentProject }: Project, filePath: string | undefined): string | undefined {
  if (!filePath) return undefined;
  const path = normalizePath(filePath);
  if (!currentProject || /^(?:[a-z]:)?\//i.test(path)) return path;
  return `${normalizePath(currentProject.path)}/${path.replace(/^\.\//, "")}`;
}

export function findOpenFileByPath(
  state: Project & Pick<AppState, "openFiles">,
  filePath: string | undefined,
): FileTab | undefined {
  const path = resolveFileTabPath(state, filePath);
  return path ? state.openFiles.find((tab) => sameProjectPath(tab.path, path)) : undefined;
}

export const passageFile = (state: Manuscript, { sourceType, chapterId, filePath }: PassageDiff): string | undefined =>
  sourceType === "chapter" ? resolveChapterFilePath(state, chapterId) : resolveFileTabPath(state, filePath);

/** Where a tool has written; the file's own path says it best. */
export const writtenFile = (state: Manuscript, { filePath, chapterId, fileName }: ChapterDiff): string | undefined =>
  state.currentProject && filePath
    ? resolveFileTabPath(state, filePath)
    : resolveChapterFilePath(state, chapterId, fileName);
