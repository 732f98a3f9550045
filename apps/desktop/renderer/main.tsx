import "./validate-without-eval";
import "./styles/base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { initAgentEvents } from "./agent-panel/events/subscribe";
import { App } from "./shell/app";
import { installCloseGuard } from "./shell/close-guard";
import { ConfirmDialog } from "./shell/dialogs/confirm-dialog";
import { ErrorBoundary } from "./shell/error-boundary";
import { installProjectSubscription } from "./store/project/project-subscription";
import { installProposalKeeping } from "./store/proposals/keep-proposals";
import { useAppStore } from "./store/use-app-store";

installCloseGuard(useAppStore);
installProjectSubscription(useAppStore);
installProposalKeeping(useAppStore);
initAgentEvents(useAppStore);
// Before anything is drawn: what the author waits for is the work that was open.
useAppStore.getState().restoreLastProject();

const root = document.getElementById("root");
if (!root) throw new Error("The page has no element for the application");
createRoot(root).render(
  <StrictMode>
    <ErrorBoundary>
      <App />
    </ErrorBoundary>
    {/* Apart from the pages: when they cannot be drawn, the author still answers whether the window may close. */}
    <ConfirmDialog />
  </StrictMode>,
);
