import { type ComponentType, lazy, startTransition, useEffect, useState } from "react";
import type { AppState } from "../../store/app-store";
import type { PageId } from "../../store/panels/panels-slice";
import { useAppStore } from "../../store/use-app-store";
import { pageOf } from "../lazy-pages";
import styles from "./main-content.module.css";

let fetchedFileView: ComponentType | undefined;

async function fetchFileView(): Promise<ComponentType> {
  const { FileView } = await import("./file-view");
  fetchedFileView = FileView;
  return FileView;
}

const LateFileView = lazy(async () => ({ default: await fetchFileView() }));

/** What fills the main column: the open files, or the chosen page. */
export function MainContent() {
  const hasFiles = useAppStore((state) => state.openFiles.length > 0);
  const chosen = useAppStore(chosenView);
  // A page is drawn in small steps, between which the window answers. What was there before stays until it stands.
  const [drawn, setDrawn] = useState(chosen);
  useEffect(() => startTransition(() => setDrawn(chosen)), [chosen]);
  useEffect(() => void makeReadyForTexts(), []);
  const canShowFiles = useFileView(chosen === "files");
  const shown = (chosen === "files" && canShowFiles) || (drawn === "files" && !hasFiles) ? chosen : drawn;
  return shown === "files" ? <FileView /> : <PageView page={shown} />;
}

/** Whether its code is there, or cannot be had: `lazy` then says so. */
function useFileView(isWanted: boolean): boolean {
  const [isSettled, setSettled] = useState(fetchedFileView !== undefined);
  useEffect(() => {
    const settle = () => setSettled(true);
    if (isWanted) fetchFileView().then(settle, settle);
  }, [isWanted]);
  return isSettled;
}

/** What `lazy` shows, React holds back for a third of a second, even where its code has been fetched before. */
function FileView() {
  const [View] = useState(() => fetchedFileView ?? LateFileView);
  return <View />;
}

/** The first text of the day shall open as quickly as the others. */
async function makeReadyForTexts(): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve));
  await fetchFileView();
  const { practiseTyping } = await import("../../rich-text/practise-typing");
  await practiseTyping();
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
