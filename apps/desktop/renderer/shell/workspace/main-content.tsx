import { lazy, Suspense } from "react";
import type { AppState } from "../../store/app-store";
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
  const showsFiles = useAppStore((state) => state.mainView === "files" && state.openFiles.length > 0);
  return showsFiles ? <FileView /> : <PageView />;
}

function PageView() {
  const activePage = useAppStore((state) => state.activePage);
  const { view, edgeToEdge } = pageOf(activePage);
  if (edgeToEdge) return view;
  return (
    // A panel of its own, or a page would begin where the last one was scrolled to.
    <div key={activePage} className={styles.panel}>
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
