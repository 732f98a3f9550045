/*
 * Lays out the open files: the tab bar on top, then the active file's editor with a second editor
 * or the outline next to it. The direction and the second path come from the store.
 */
import { Suspense } from "react";
import { FileEditor, SplitFileEditor } from "../../file-editors/file-editor";
import { FileTabBar } from "../../file-tabs/file-tab-bar";
import { useAppStore } from "../../store/use-app-store";
import { ErrorBoundary } from "../error-boundary";
import { pageOf } from "../lazy-pages";
import { PageSkeleton } from "../page-skeleton";
import styles from "./main-content.module.css";
import { splitCollides } from "./split-collides";

/** The active file, and beside or below it a second one or the outline. */
export function FileView() {
  const direction = useAppStore((state) => state.splitDirection);
  // A colliding split is left out while drawing, without waiting for the effect that resets it.
  // With a.md active and also in the second pane, the path becomes null and one editor is drawn.
  const splitPath = useAppStore((state) => (splitCollides(state) ? null : state.splitFilePath));
  return (
    <>
      <FileTabBar />
      <div className={styles.files} data-split={splitPath || direction === "outline" ? direction : undefined}>
        <FileEditor />
        {splitPath && <SplitFileEditor filePath={splitPath} />}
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
