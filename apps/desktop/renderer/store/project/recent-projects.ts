/*
 * Holds the list of recently opened projects in the store and in storage. All four actions hand a
 * whole new list to one function, which cleans it, stores it and then sets it, so that both copies
 * agree. Storage is read once, when the slice is created.
 */
import { isRecord } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { storage } from "../storage";
import type { ProjectRecord } from "./project-record";

const RECENT_PROJECTS_KEY = "recent_projects";
export const MAX_RECENT = 12;

export interface RecentProjectsSlice {
  /** Newest first, each as it was when it was opened. */
  recentProjects: ProjectRecord[];
  addRecentProject(project: ProjectRecord): void;
  removeRecentProject(path: string): void;
  replaceRecentProjects(projects: readonly ProjectRecord[]): void;
  clearRecentProjects(): void;
}

export const createRecentProjectsSlice: CreateSlice<RecentProjectsSlice> = (set, get) => {
  function keep(projects: readonly ProjectRecord[]) {
    // The first entry of a path wins, so a project put in front replaces its older entry: A before
    // B, A gives A, B.
    const firstOfEachPath = projects.filter(
      ({ path }, index) => projects.findIndex((other) => other.path === path) === index,
    );
    const recentProjects = firstOfEachPath.slice(0, MAX_RECENT);
    storage.set(RECENT_PROJECTS_KEY, recentProjects);
    set({ recentProjects });
  }

  return {
    recentProjects: storedProjects(),
    addRecentProject: (project) => keep([project, ...get().recentProjects]),
    removeRecentProject: (path) => keep(get().recentProjects.filter((project) => project.path !== path)),
    replaceRecentProjects: keep,
    clearRecentProjects: () => keep([]),
  };
};

/**
 * Neither shortens the list nor removes repeated paths; the next change does that.
 */
function storedProjects(): ProjectRecord[] {
  const stored = storage.get(RECENT_PROJECTS_KEY);
  if (!Array.isArray(stored)) return [];
  return stored.filter((entry) => isRecord(entry) && typeof entry.name === "string" && typeof entry.path === "string");
}
