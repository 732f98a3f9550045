import "./validate-without-eval";
import "./styles/base.css";
import { withinTime } from "@tessary/shared-contracts";
import { type ComponentProps, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { initAgentEvents } from "./agent-panel/events/subscribe";
import { App } from "./shell/app";
import { installCloseGuard } from "./shell/close-guard";
import { ConfirmDialog } from "./shell/dialogs/confirm-dialog";
import { ErrorBoundary } from "./shell/error-boundary";
import { installFieldLeaving } from "./shell/leave-field";
import { loadLastProject } from "./store/project/last-project";
import { installProjectSubscription } from "./store/project/project-subscription";
import { installProposalKeeping } from "./store/proposals/keep-proposals";
import { useAppStore } from "./store/use-app-store";

/** The frame of the window is not kept waiting for longer. */
const LIMIT_MS = 150;

installFieldLeaving(useAppStore);
installCloseGuard(useAppStore);
installProjectSubscription(useAppStore);
installProposalKeeping(useAppStore);
initAgentEvents(useAppStore);
// Before anything is drawn: the window begins in the author's colours and language, with the work that was open.
const preferences = withinTime(useAppStore.getState().loadUserPreferences(), LIMIT_MS, () => undefined);
useAppStore.getState().restoreLastProject();

const root = document.getElementById("root");
if (!root) throw new Error("The page has no element for the application");
const draw = (workbench?: ComponentProps<typeof App>["workbench"]) =>
  createRoot(root).render(
    <StrictMode>
      <ErrorBoundary>
        <App workbench={workbench} />
      </ErrorBoundary>
      {/* Apart from the pages: when they cannot be drawn, the author still answers whether the window may close. */}
      <ConfirmDialog />
    </StrictMode>,
  );

// A work that comes back is drawn in one go, with its chapters. What a `Suspense` shows later than its surroundings, React
// would hold back for a third of a second.
if (loadLastProject()) {
  Promise.all([import("./shell/workbench"), chaptersOfLastProject(), preferences]).then(
    ([{ Workbench }]) => draw(Workbench),
    () => draw(),
  );
} else preferences.then(() => draw());

function chaptersOfLastProject(): Promise<void> {
  return new Promise((resolve) => {
    const goOn = () => {
      stop();
      resolve();
    };
    const stop = useAppStore.subscribe(({ novelChapters, projectDocumentHydrated }) => {
      if (novelChapters.length > 0 || projectDocumentHydrated) goOn();
    });
    setTimeout(goOn, LIMIT_MS);
  });
}
