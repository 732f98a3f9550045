import { resolve, sep } from "node:path";
import { chaptersByEpisode, withRenamedChapters } from "@tessary/shared-contracts";
import { nextVersion } from "../project-document/new-document";
import type { ProjectDocuments } from "../project-document/project-documents";
import { withProjectLock } from "../project-document/project-lock";
import { chapterIdOfChapterFilePath } from "./chapter-file-path";

export type ChapterDocuments = Pick<ProjectDocuments, "readAhead" | "loadProject" | "saveProject">;

/** The episodes whose chapters lie in that file or folder. */
export async function episodesToldIn(documents: ChapterDocuments, projectDir: string, path: string): Promise<string[]> {
  const target = resolve(path);
  const folder = resolve(projectDir, "chapters");
  if (!isIn(folder, target) && !isIn(target, folder)) return [];
  await documents.readAhead(projectDir);
  const document = documents.loadProject(projectDir);
  const files = new Map(document?.novel?.chapters.map(({ id, sections }) => [id, sections[0]?.content_file]));
  // An episode that has left the outline is still known to the ledgers.
  const told = new Map([
    ...Object.entries(document?.novel?.episode_chapters ?? {}),
    ...chaptersByEpisode(document ?? {}),
  ]);
  return [...told].flatMap(([episodeId, chapterId]) =>
    isIn(target, resolve(projectDir, files.get(chapterId) ?? "")) ? [episodeId] : [],
  );
}

const isIn = (folder: string, path: string) => path === folder || path.startsWith(folder + sep);

/** Does `rename`, and has the chapter keep all that is noted of it when the file is one. */
export async function renameWithRecord(
  documents: ChapterDocuments,
  projectDir: string,
  [from, to]: [from: string, to: string],
  rename: () => void,
): Promise<void> {
  const [id, newId] = [from, to].map((path) => chapterIdOfChapterFilePath(resolve(path), projectDir));
  if (!id || !newId) return rename();
  await documents.readAhead(projectDir);
  await withProjectLock(projectDir, () => {
    const document = documents.loadProject(projectDir);
    rename();
    const renamed = document && withRenamedChapters(document, new Map([[id, newId]]));
    if (renamed) documents.saveProject(projectDir, nextVersion(renamed));
  });
}
