import type { AppState } from "../../store/app-store";
import { useAppStore } from "../../store/use-app-store";
import { pageOf } from "../lazy-pages";
import styles from "./main-content.module.css";

/** What fills the main column: the open files, or the chosen page. */
export function MainContent() {
  const showsFiles = useAppStore((state) => state.mainView === "files" && state.openFiles.length > 0);
  return showsFiles ? <FileView /> : <PageView />;
}

function PageView() {
  const { view, edgeToEdge } = pageOf(useAppStore((state) => state.activePage));
  return edgeToEdge ? view : <div className={styles.panel}>{view}</div>;
}

/** The active file, and beside or below it a second one. */
function FileView() {
  const activePath = useAppStore((state) => state.activeFilePath);
  const direction = useAppStore((state) => state.splitDirection);
  const splitPath = useAppStore((state) => (splitCollides(state) ? null : state.splitFilePath));
  return (
    <div className={styles.files} data-split={splitPath ? direction : undefined}>
      {activePath && <PlainText path={activePath} />}
      {splitPath && <PlainText path={splitPath} />}
    </div>
  );
}

function PlainText({ path }: { path: string }) {
  const file = useAppStore((state) => state.openFiles.find((tab) => tab.path === path));
  const updateFileContent = useAppStore((state) => state.updateFileContent);
  if (!file) return null;
  return (
    <textarea
      key={file.id}
      aria-label={file.name}
      value={file.content}
      onChange={(event) => updateFileContent(path, event.target.value)}
    />
  );
}

/** The second pane would show the active file too. */
export const splitCollides = ({ splitDirection, splitFilePath, activeFilePath }: AppState): boolean =>
  (splitDirection === "horizontal" || splitDirection === "vertical") &&
  splitFilePath !== null &&
  splitFilePath === activeFilePath;
