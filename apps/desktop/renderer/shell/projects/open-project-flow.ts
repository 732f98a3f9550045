import { errorMessage, type ProjectMetaInput, type StoredProjectMeta } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { baseName } from "../../store/project/project-paths";
import type { ProjectRecord } from "../../store/project/project-record";
import { INSTRUCTION_MS, tellAuthor } from "../../store/tell-author";
import { saveFailure, showSaveFailure } from "../save-failure";
import { makeChapterFolder } from "./create-project";
import { pathExists } from "./refresh-projects";
import { projectIdIfRegistered } from "./register-project";

/** Lets the author pick a folder and opens it as a project. */
export async function openProjectFlow(store: AppStore): Promise<void> {
  const { desktop } = store;
  const picked = await desktop.pickProjectDirectory();
  if (!picked) return;
  const path = await desktop.findProjectFolder(picked);
  if (!path) return tellAuthor(store, "info", "projects.holdsProjects", { name: baseName(picked) }, INSTRUCTION_MS);

  const meta = await desktop.loadProjectMeta(path);
  const found = projectFromMeta(path, meta);
  const project = { ...found, projectId: await projectIdIfRegistered(store, found) };
  await keepNumber(store, project, meta);
  const isNew = !meta && (await makeChapterFolder(store, path));

  const failure = saveFailure(store, await store.getState().openProject(project));
  if (failure !== undefined) showSaveFailure(store, failure);
  else if (isNew) await tellOfLooseTexts(store, path);
}

/** Whoever opens the folder of an old manuscript would otherwise wonder where its chapters are. */
async function tellOfLooseTexts(store: AppStore, path: string) {
  const entries = await store.desktop.readDirectory(path, 1).catch(() => []);
  const hasTexts = entries.some(({ name, isDir }) => !isDir && /\.(md|txt)$/i.test(name));
  if (hasTexts) tellAuthor(store, "info", "projects.looseTexts", {}, INSTRUCTION_MS);
}

/**
 * Opens a project of the shelf. Answers false when its folder is gone, also since the shelf was refreshed: the whole work
 * would look empty.
 */
export async function openListedProject(store: AppStore, { missing, ...project }: ProjectRecord): Promise<boolean> {
  if (!((await pathExists(store.desktop, project.path)) ?? !missing)) return false;
  const failure = saveFailure(store, await store.getState().openProject(project));
  if (failure !== undefined) showSaveFailure(store, failure);
  return true;
}

/** A folder without a document, or one whose document cannot be read, opens under its own name. */
export function projectFromMeta(path: string, meta: StoredProjectMeta | null): ProjectRecord {
  return {
    projectId: meta?.projectId,
    name: meta?.name || baseName(path) || "Project",
    path,
    type: meta?.type ?? "novel",
    logline: meta?.logline || undefined,
    synopsis: meta?.synopsis || undefined,
    genre: meta?.genre || undefined,
    theme: meta?.theme || undefined,
    writingStyle: meta?.writing_style || undefined,
    tone: meta?.tone || undefined,
    coverImage: meta?.coverImage || undefined,
  };
}

/** The document carries the number under which the project is registered. */
async function keepNumber({ desktop }: AppStore, project: ProjectRecord, meta: StoredProjectMeta | null) {
  const { path, name, type, coverImage, projectId } = project;
  const known: ProjectMetaInput = { ...meta, name, type, coverImage };
  try {
    const answer =
      projectId && projectId !== meta?.projectId
        ? await desktop.saveProjectMeta(path, { ...known, projectId })
        : await desktop.ensureProjectDocument(path, known);
    if (!answer.ok) throw new Error(answer.error);
  } catch (error) {
    // The project opens all the same; whatever cannot be written is reported when the author saves.
    console.warn("[openProject] the project document was not updated:", errorMessage(error));
  }
}
