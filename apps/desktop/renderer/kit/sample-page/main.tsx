/*
 * Starts the sample page: hands the store to the close guard, begins loading the preferences
 * without waiting for them, mounts `SamplePage`, then lets the `data-show` marks answer to the
 * style rules.
 */
import "../../validate-without-eval";
import "../../styles/base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { installCloseGuard } from "../../shell/close-guard";
import { useAppStore } from "../../store/use-app-store";
import { SamplePage } from "./sample-page";
import { showStatesAtRest } from "./show-states";

installCloseGuard(useAppStore);
void useAppStore.getState().loadUserPreferences();

const root = document.getElementById("root");
if (!root) throw new Error("The page has no element for the samples");
createRoot(root).render(
  <StrictMode>
    <SamplePage />
  </StrictMode>,
);
showStatesAtRest();
