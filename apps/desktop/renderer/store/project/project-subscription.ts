import type { AppStore } from "../app-store";
import { runProjectResets } from "../project-reset";
import type { ProjectRecord } from "./project-record";
import { refreshProjectDocument } from "./refresh-document";

const installedStores = new WeakSet<AppStore>();

/**
 * Empties the slices when another project opens or the project closes, and loads what belongs to the new one. The store
 * tells of a change while it is made, so nothing of the old project can land after it.
 */
export function installProjectSubscription(store: AppStore): void {
  if (installedStores.has(store)) return;
  installedStores.add(store);

  let known: ProjectRecord | null = null;
  store.subscribe(({ currentProject }) => {
    if (currentProject === known) return;
    const hasSwitched = (currentProject?.path ?? "") !== (known?.path ?? "");
    // Before the resets: they change the store too, and it calls here again.
    known = currentProject;
    if (!hasSwitched) return;

    runProjectResets();
    store.setState({ chapterCandidate: null, chapterCandidateStatus: "idle", chapterCandidateError: null });
    if (!currentProject) return;
    store.setState({ projectDocumentHydrated: false });
    store.getState().addRecentProject(currentProject);
    void store.getState().loadBgTasks();
    void store.getState().loadWaitingChapters();
    if (currentProject.path) void refreshProjectDocument(store, currentProject.path);
  });
}
