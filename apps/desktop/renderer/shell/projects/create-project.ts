import { errorMessage } from "@tessary/shared-contracts";
import { forgetProjectSessions } from "../../agent-panel/events/session-memory";
import { toldText } from "../../locales/told-text";
import { type TextValues, translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import type { ProjectRecord } from "../../store/project/project-record";
import type { OpenResult } from "../../store/project/project-slice";
import { DOCUMENT_FILE } from "../../store/project/read-document";
import { projectIdIfRegistered } from "./register-project";

export interface NewProject {
  name: string;
  /** Empty for the usual place. */
  parentDir: string;
  /** Path of the chosen picture. */
  coverSrc?: string;
}

/** The project document, and what older versions kept in its place. */
const DOCUMENT_FILES = [DOCUMENT_FILE, "project.json"];

/**
 * Makes the folder and its document, and opens the project. Rejects when it could not be made. `madeBefore` remembers
 * the folders of one dialog: a project whose opening failed can be opened by a second try, while a folder that holds
 * somebody's work is refused.
 */
export async function createProject(
  store: AppStore,
  { name, parentDir, coverSrc }: NewProject,
  madeBefore: Set<string>,
): Promise<OpenResult> {
  const { desktop } = store;
  const path = await desktop.createProjectDirectory(parentDir, name);
  if (!madeBefore.has(path)) {
    const documents = await Promise.all(DOCUMENT_FILES.map((file) => desktop.pathExists(`${path}/${file}`)));
    if (documents.includes(true)) throw new Error(translate(store.getState().resolvedLocale, "projects.nameExists"));
    madeBefore.add(path);
    forgetProjectSessions(path);
  }

  const project: ProjectRecord = { name, path, type: "novel" };
  if (coverSrc) project.coverImage = await desktop.copyCoverImage(coverSrc, path);
  project.projectId = await projectIdIfRegistered(store, project);
  const saved = await desktop.saveProjectMeta(path, {
    name,
    type: project.type,
    coverImage: project.coverImage,
    projectId: project.projectId,
    creativeBrief: { rawRequirement: name },
  });
  if (!saved.ok) throw new Error(saved.error);
  await makeChapterFolder(store, path);
  return store.getState().openProject(project);
}

/** Whoever writes by hand begins there. A work that cannot have it yet gets it with its first chapter. */
export const makeChapterFolder = ({ desktop }: AppStore, path: string): Promise<boolean> =>
  desktop.createEntry(`${path}/chapters`, true).catch(() => false);

/** What the author reads when it could not be made. */
export const creationFailure = (store: AppStore, error: unknown): string =>
  translate(store.getState().resolvedLocale, "projects.createFailed", { reason: errorMessage(error) });

/** Some systems cannot ask for a folder at all, and say what they lack. */
export function operationFailure(store: AppStore, error: unknown): string {
  const t = (key: string, vars?: TextValues) => translate(store.getState().resolvedLocale, key, vars);
  return toldText(errorMessage(error), t, "dialog") ?? t("projects.operationFailed");
}
