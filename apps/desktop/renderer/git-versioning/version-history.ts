import type { ChangedFile, CommitRecord } from "@tessary/shared-contracts";
import { createStore, type StoreApi } from "zustand";
import type { AppStore } from "../store/app-store";
import { createLatestRequest } from "../store/latest-request";

const VERSIONS_PER_BRANCH = 50;

export interface VersionHistory {
  /** Undefined until the project folder has been looked at. */
  isRepository: boolean | undefined;
  /** Of every branch, newest first. Undefined until they have been read. */
  commits: CommitRecord[] | undefined;
  branches: string[];
  currentBranch: string;
  selected: string | undefined;
  /** What the selected version changed. */
  changedFiles: ChangedFile[];
  refresh(): Promise<void>;
  /** A second time, it takes the selection back. */
  select(oid: string): Promise<void>;
}

/** A repository without versions is on its first branch, which there is only from the first version on. */
export const isUnreadable = ({ commits, branches, currentBranch }: VersionHistory): boolean =>
  commits?.length === 0 && (branches.length > 0 || currentBranch === "HEAD");

/** What the timeline knows of a project's versions. The main process answers what it cannot read with nothing. */
export function createVersionHistory(
  { desktop }: Pick<AppStore, "desktop">,
  projectPath: string,
): StoreApi<VersionHistory> {
  return createStore<VersionHistory>()((set, get) => {
    const readings = createLatestRequest();
    const selections = createLatestRequest();

    return {
      isRepository: undefined,
      commits: undefined,
      branches: [],
      currentBranch: "",
      selected: undefined,
      changedFiles: [],

      refresh: () =>
        readings.restart(projectPath, async (isNewest) => {
          const isRepository = await desktop.gitIsRepo(projectPath);
          if (!isNewest()) return;
          set({ isRepository });
          if (!isRepository) return;
          const [commits, branches, currentBranch] = await Promise.all([
            desktop.gitLog(projectPath, VERSIONS_PER_BRANCH),
            desktop.gitListBranches(projectPath),
            desktop.gitCurrentBranch(projectPath),
          ]);
          if (isNewest()) set({ commits, branches, currentBranch });
        }),

      async select(oid) {
        const isSelected = get().selected === oid;
        set({ selected: isSelected ? undefined : oid, changedFiles: [] });
        if (isSelected) selections.supersede();
        else
          await selections.restart(oid, async (isNewest) => {
            const changedFiles = await desktop.gitCommitDiff(projectPath, oid);
            if (isNewest()) set({ changedFiles });
          });
      },
    };
  });
}
