import { lazy, Suspense, startTransition, useEffect, useState } from "react";
import type { AppState } from "../../store/app-store";
import type { PageId } from "../../store/panels/panels-slice";
import { useAppStore } from "../../store/use-app-store";
import { ErrorBoundary } from "../error-boundary";
import { pageOf } from "../lazy-pages";
import { PageSkeleton } from "../page-skeleton";
import styles from "./main-content.module.css";

const FileTabBar = lazy(async () => ({ default: (await import("../../file-tabs/file-tab-bar")).FileTabBar }));

const fileEditors = () => import("../../file-editors/file-editor");
const FileEditor = lazy(async () => ({ default: (await fileEditors()).FileEditor }));
const SplitFileEditor = lazy(async () => ({ default: (await fileEditors()).SplitFileEditor }));

/** What fills the main column: the open files, or the chosen page. */
export function MainContent() {
  const hasFiles = useAppStore((state) => state.openFiles.length > 0);
  const chosen = useAppStore(chosenView);
  // A page is drawn in small steps, between which the window answers. What was there before stays until it stands.
  const [drawn, setDrawn] = useState(chosen);
  useEffect(() => startTransition(() => setDrawn(chosen)), [chosen]);
  const shown = chosen === "files" || (drawn === "files" && !hasFiles) ? chosen : drawn;
  return shown === "files" ? <FileView /> : <PageView page={shown} />;
}

const chosenView = ({ mainView, openFiles, activePage }: AppState): PageId | "files" =>
  mainView === "files" && openFiles.length > 0 ? "files" : activePage;

function PageView({ page }: { page: PageId }) {
  const { view, edgeToEdge } = pageOf(page);
  if (edgeToEdge) return view;
  return (
    // A panel of its own, or a page would begin where the last one was scrolled to.
    <div key={page} className={styles.panel}>
      {view}
    </div>
  );
}

/** The active file, and beside or below it a second one or the outline. */
function FileView() {
  const direction = useAppStore((state) => state.splitDirection);
  const splitPath = useAppStore((state) => (splitCollides(state) ? null : state.splitFilePath));
  return (
    <>
      <FileTabBar />
      <div className={styles.files} data-split={splitPath || direction === "outline" ? direction : undefined}>
        <FileEditor />
        {splitPath && (
          <Suspense>
            <SplitFileEditor filePath={splitPath} />
          </Suspense>
        )}
        {direction === "outline" && (
          <div className={styles.outline}>
            <ErrorBoundary>
              <Suspense fallback={<PageSkeleton />}>{pageOf("outline").view}</Suspense>
            </ErrorBoundary>
          </div>
        )}
      </div>
    </>
  );
}

/** The second pane would show the active file too. */
export const splitCollides = ({ splitDirection, splitFilePath, activeFilePath }: AppState): boolean =>
  (splitDirection === "horizontal" || splitDirection === "vertical") &&
  splitFilePath !== null &&
  splitFilePath === activeFilePath;
