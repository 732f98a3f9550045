import { isRecord } from "@tessary/shared-contracts";
import { storage } from "../storage";
import type { ProjectRecord } from "./project-record";

const LAST_PROJECT_KEY = "last_project";

/** The project that the next start opens again, with all the window knows of it. */
export const persistLastProject = (project: ProjectRecord): void => storage.set(LAST_PROJECT_KEY, project);

export function loadLastProject(): ProjectRecord | null {
  const stored = storage.get(LAST_PROJECT_KEY);
  return isRecord(stored) && typeof stored.path === "string" && stored.path !== ""
    ? (stored as unknown as ProjectRecord)
    : null;
}

export const clearLastProject = (): void => storage.remove(LAST_PROJECT_KEY);
