import { useAppStore } from "../store/use-app-store";
import styles from "./app.module.css";
import { AgyBridgeConsentDialog } from "./bridge-consent-dialog/bridge-consent-dialog";
import { CommandPalette } from "./command-palette/command-palette";
import { ProjectsPage } from "./projects/projects-page";
import { useStartUp, useVisibilityNotices } from "./start-up";
import { StyleInputDialog } from "./style-input-dialog/style-input-dialog";
import { Toasts } from "./toasts/toasts";
import { useToolEvents } from "./tool-events/use-tool-events";
import { TopBar } from "./top-bar/top-bar";
import { ChosenWallpaper } from "./wallpaper";
import { WorkspaceLayout } from "./workspace/workspace-layout";

/** The whole window: the projects until one is open, then the workspace. */
export function App() {
  useToolEvents();
  useStartUp();
  useVisibilityNotices();
  const hasProject = useAppStore((state) => state.currentProject !== null);
  return (
    <div className={styles.window}>
      <ChosenWallpaper />
      <a className={styles.skip} href="#main-content">
        Skip to main content
      </a>
      <TopBar />
      {hasProject ? <WorkspaceLayout /> : <ProjectsPage />}
      <StyleInputDialog />
      <AgyBridgeConsentDialog />
      <CommandPalette />
      <Toasts />
    </div>
  );
}
