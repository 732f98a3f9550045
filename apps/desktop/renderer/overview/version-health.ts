/*
 * Keeps a small store with the newest versions of one project and whether its files are all in a
 * version. refresh reads both from the desktop, follow repeats it by timer and by event, and save
 * makes a version and then refreshes. Answers that a newer request has overtaken are dropped. The
 * store stays bound to the project that was open when it was made.
 */
import { type CommitRecord, errorMessage } from "@tessary/shared-contracts";
import { createStore, type StoreApi } from "zustand";
import type { TextValues } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { createLatestRequest } from "../store/latest-request";
import { saveVersion } from "../store/project/save-version";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";

const VERSIONS_PER_BRANCH = 4;
/** As often as the status bar counts, so that both say the same. */
const LOOK_AGAIN_MS = 30_000;

/**
 * hintKey is a key for the translator, and values fills its gaps, such as the count of unsaved
 * files.
 */
export interface Health {
  status: "ok" | "warn" | "error";
  hintKey: string;
  values?: TextValues;
}

export interface VersionHealth {
  /** Newest first. */
  versions: readonly CommitRecord[];
  /** Undefined until it is known. */
  health: Health | undefined;
  isSaving: boolean;
  refresh(): Promise<void>;
  /** Looks now, every half minute, and whenever anybody changes the versions, until the answered function is called. */
  follow(): () => void;
  save(): Promise<void>;
}

/** The newest versions of the open project, and whether they hold everything. */
export function createVersionHealth(app: Pick<AppStore, "getState" | "desktop">): StoreApi<VersionHealth> {
  const { desktop, getState } = app;
  // Without an open project the path is "", and save then does nothing.
  const projectPath = getState().currentProject?.path ?? "";
  const isStillOpen = stillOpen(getState);
  const requests = createLatestRequest();

  // A failed read gives an empty list, the same as a folder without a repository, so refresh can
  // go on to the health check.
  async function readVersions(): Promise<CommitRecord[]> {
    try {
      return (await desktop.gitIsRepo(projectPath)) ? await desktop.gitLog(projectPath, VERSIONS_PER_BRANCH) : [];
    } catch (error) {
      console.warn("[overview] the versions could not be read:", errorMessage(error));
      return [];
    }
  }
  async function checkHealth(): Promise<Health> {
    try {
      if (!(await desktop.gitIsRepo(projectPath))) return { status: "warn", hintKey: "overview.healthNoRepo" };
      const count = await desktop.gitStatusCount(projectPath);
      // Any file that is in no version is enough for a warning: a count of 1 gives "warn" with
      // values { count: 1 }, and 0 goes on to "ok".
      if (count > 0) return { status: "warn", hintKey: "overview.healthUnsaved", values: { count } };
      return { status: "ok", hintKey: "overview.healthOk" };
    } catch (error) {
      console.warn("[overview] the project's health is not known:", errorMessage(error));
      return { status: "error", hintKey: "overview.healthError" };
    }
  }

  return createStore<VersionHealth>()((set, get) => ({
    versions: [],
    health: undefined,
    isSaving: false,

    refresh: () =>
      requests.restart(projectPath, async (isNewest) => {
        // The versions are shown before the slower answer about health is in. isNewest is asked
        // after both waits, since another refresh can start during either.
        const versions = await readVersions();
        if (isNewest()) set({ versions });
        const health = await checkHealth();
        if (isNewest()) set({ health });
      }),

    follow() {
      let timer: ReturnType<typeof setTimeout> | undefined;
      // Stopping can fall into the wait for refresh, when no timer is set that could be cleared.
      // Without this flag the look would then set a new one and go on for good.
      let isStopped = false;
      // The next look follows the answer: on a slow disk they would pile up.
      const look = async () => {
        await get().refresh();
        if (!isStopped) timer = setTimeout(look, LOOK_AGAIN_MS);
      };
      void look();
      // Does not touch the timer, so looks caused by events come on top of the regular ones.
      const stopHearing = desktop.onToolEvent(({ type }) => {
        if (type === "git:changed") void get().refresh();
      });
      return () => {
        isStopped = true;
        clearTimeout(timer);
        stopHearing();
      };
    },

    async save() {
      // Checked and set before the first wait, so that a second press in the same moment finds it
      // set and makes no second version.
      if (!projectPath || get().isSaving) return;
      set({ isSaving: true });
      const now = new Date();
      const isSaved = await saveVersion(app, `snapshot: ${now.toLocaleDateString()} ${now.toLocaleTimeString()}`);
      set({ isSaving: false });
      // After the wait another project may be open, and a success message would seem to speak of
      // that one.
      if (!isSaved || !isStillOpen()) return;
      tellAuthor(app, "success", "overview.snapshotSuccess");
      // Brings the new version and the new health in without waiting for the next look.
      await get().refresh();
    },
  }));
}
