import type { GetState } from "../create-slice";
import { buildSessionSnapshot, persistProjectSession, persistProjectTabs } from "./tab-session";

/** A viewport changes with every step of scrolling: it is written at most this often. */
const VIEWPORT_STORE_MS = 250;

export interface SessionKeeper {
  store(): void;
  storeSoon(): void;
  /** The project's former tabs have been asked for: from now on what is open replaces what was stored. */
  formerTabsAreBack(): void;
  /** Call it inside the change to another project, while the tabs are still those of the old one. */
  leaveProject(): void;
}

export function createSessionKeeper(get: GetState): SessionKeeper {
  let areFormerTabsBack = false;
  let waiting: { projectPath: string; timer: ReturnType<typeof setTimeout> } | undefined;

  // A file opened while the project is still being read would otherwise be all that is left of its tabs.
  const mayStore = () => areFormerTabsBack || get().projectDocumentHydrated;

  function store() {
    stopWaiting();
    if (mayStore()) persistProjectTabs(get());
  }

  function stopWaiting() {
    clearTimeout(waiting?.timer);
    waiting = undefined;
  }

  return {
    store,
    storeSoon() {
      const projectPath = get().currentProject?.path;
      if (waiting || !projectPath || !mayStore()) return;
      waiting = { projectPath, timer: setTimeout(store, VIEWPORT_STORE_MS) };
    },
    formerTabsAreBack() {
      areFormerTabsBack = true;
    },
    leaveProject() {
      if (waiting) persistProjectSession(waiting.projectPath, buildSessionSnapshot(get()));
      stopWaiting();
      areFormerTabsBack = false;
    },
  };
}
