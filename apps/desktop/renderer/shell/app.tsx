import { type ComponentType, lazy, Suspense, useDeferredValue } from "react";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./app.module.css";
import { ProjectsPage } from "./projects/projects-page";
import { useStartUp, useVisibilityNotices } from "./start-up";
import { Toasts } from "./toasts/toasts";
import { useToolEvents } from "./tool-events/use-tool-events";
import { TopBar } from "./top-bar/top-bar";
import { ChosenWallpaper } from "./wallpaper";

const LateWorkbench = lazy(async () => {
  // The projects are on the screen by then.
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 300 }));
  return { default: (await import("./workbench")).Workbench };
});

interface AppProps {
  /** Where its code is there from the start. */
  workbench?: ComponentType<{ showsWorkspace: boolean }>;
}

/** The whole window: the projects until one is open, then the workspace. */
export function App({ workbench: Workbench = LateWorkbench }: AppProps) {
  useToolEvents();
  useStartUp();
  useVisibilityNotices();
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const hasProject = useAppStore((state) => state.currentProject !== null);
  // The workspace is drawn in small steps, between which the window answers. The projects stay until it stands.
  const showsWorkspace = useDeferredValue(hasProject) && hasProject;
  return (
    <div className={styles.window}>
      <ChosenWallpaper />
      <a className={styles.skip} href="#main-content">
        {t("workspace.skipToContent")}
      </a>
      <TopBar />
      {!showsWorkspace && <ProjectsPage />}
      <Suspense>
        <Workbench showsWorkspace={showsWorkspace} />
      </Suspense>
      <Toasts />
    </div>
  );
}
