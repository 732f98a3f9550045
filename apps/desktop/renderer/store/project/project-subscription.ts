import { showLastRun } from "../../agent-panel/events/last-run";
import type { AppStore } from "../app-store";
import { runProjectResets } from "../project-reset";
import { loadProposals } from "../proposals/keep-proposals";
import { storedEpisodes } from "../scene-graph/scene-chapters";
import type { ProjectRecord } from "./project-record";
import { refreshChapterList, refreshProjectDocument } from "./refresh-document";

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
    // A text that is under review is not offered beside it.
    void Promise.all([loadProposals(store), showLastRun(store)]).then(() => store.getState().loadWaitingChapters());
    if (currentProject.path) void refreshProjectDocument(store, currentProject.path);
  });

  // A chapter moves with its episode.
  store.subscribe(({ currentProject, creativeFields, projectDocumentHydrated }, before) => {
    const { episode_outlines } = creativeFields;
    if (!currentProject?.path || !projectDocumentHydrated) return;
    if (hasSamePlaces(episode_outlines, before.creativeFields.episode_outlines)) return;
    void refreshChapterList(store, currentProject.path);
  });
}

function hasSamePlaces(episodes: unknown, before: unknown): boolean {
  if (episodes === before) return true;
  const [placed, placedBefore] = [storedEpisodes(episodes), storedEpisodes(before)];
  return (
    placed.length === placedBefore.length &&
    placed.every(({ id, index }, at) => id === placedBefore[at]?.id && index === placedBefore[at]?.index)
  );
}
