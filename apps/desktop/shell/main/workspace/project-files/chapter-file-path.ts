import { join } from "node:path";
import { isSamePath } from "@tessary/desktop-agent";

/** Chapters are the Markdown files that lie directly in the project's chapter folder. Undefined for any other file. */
export function chapterIdOfChapterFilePath(
  filePath: string,
  projectRoot: string,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const path = withSlashes(filePath);
  const folder = `${withSlashes(projectRoot).replace(/\/+$/, "")}/chapters/`;
  const beginning = path.slice(0, folder.length);
  const isInFolder = platform === "linux" ? beginning === folder : beginning.toLowerCase() === folder.toLowerCase();
  return isInFolder ? /^([^/]+)\.md$/.exec(path.slice(folder.length))?.[1] : undefined;
}

/** In the folder of every work. */
export const WORK_FOLDERS: readonly string[] = ["chapters", "settings", "materials", "assets"];

/** Under another name, nobody would find the book's chapters, its settings, materials or pictures. */
export function keepsName(path: string, projectRoot: string | null): boolean {
  return (
    projectRoot !== null && [...WORK_FOLDERS, "assets/images"].some((name) => isSamePath(path, join(projectRoot, name)))
  );
}

const withSlashes = (path: string) => path.replaceAll("\\", "/");
