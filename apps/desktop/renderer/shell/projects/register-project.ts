import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import type { ProjectRecord } from "../../store/project/project-record";

/** Enters the project's folder in the list of projects, and returns the number it has there. */
export async function ensureProjectRegistration(
  { desktop }: AppStore,
  { projectId, name, type, path, coverImage }: ProjectRecord,
): Promise<string> {
  const registered = await desktop.ensureProjectRegistration({
    projectId,
    name,
    type,
    localFingerprint: path,
    path,
    coverImage,
  });
  return registered.projectId;
}

/** A project can be worked on without a number: the next opening asks for one again. */
export const projectIdIfRegistered = (store: AppStore, project: ProjectRecord): Promise<string | undefined> =>
  ensureProjectRegistration(store, project).catch((error) => {
    console.warn("[projects] the folder was not registered:", errorMessage(error));
    return project.projectId;
  });
