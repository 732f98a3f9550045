/*
 * Builds the window around an open project: the icon rail, the side panel, the main column, the
 * agent panel and the status bar. Flags and widths in the store decide which panes are drawn, and
 * the resize handles write new widths back there. Three hooks run alongside the layout: they
 * follow the project folder, save edited files and end a split that shows one file twice. Panes
 * whose code is loaded late stand inside Suspense, so the rest of the window is drawn without
 * them.
 */
import { lazy, Suspense, useEffect } from "react";
import { CloseQuestion } from "../../file-tabs/confirm-close-dialog";
import { Icon } from "../../kit/icon";
import { ResizeHandle } from "../../kit/resize-handle";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { AGENT_PANEL_WIDTH, ICON_RAIL_WIDTH, PROJECT_TREE_WIDTH } from "../../store/panels/panel-sizes";
import { watchProject } from "../../store/project/watch-project";
import { useAppStore } from "../../store/use-app-store";
import { BottomPanel } from "../bottom-panel/bottom-panel";
import { ErrorBoundary } from "../error-boundary";
import { sidePanels } from "../lazy-pages";
import { PageSkeleton } from "../page-skeleton";
import { SideNav } from "../side-nav/side-nav";
import { StatusBar } from "../status-bar/status-bar";
import { useAutoSave } from "../use-auto-save";
import { MainContent } from "./main-content";
import { splitCollides } from "./split-collides";
import styles from "./workspace-layout.module.css";

/**
 * `lazy` wants a module with a default export, so the named export is wrapped. The import starts
 * when the panel is first drawn.
 */
const AgentPanel = lazy(async () => ({ default: (await import("../../agent-panel/panel/agent-panel")).AgentPanel }));

/** The window while a project is open. */
export function WorkspaceLayout() {
  useProjectWatch();
  useAutoSave();
  useSplitOfTwoFiles();
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const projectTreeOpen = useAppStore((state) => state.projectTreeOpen);
  const agentPanelOpen = useAppStore((state) => state.agentPanelOpen);
  const agentPanelWidth = useAppStore((state) => state.agentPanelWidth);
  // Expansion counts only together with an open panel. Otherwise closing an expanded panel would
  // hide the main column too and leave the space empty.
  const isExpanded = useAppStore((state) => state.agentExpanded && state.agentPanelOpen);

  // Expanding the agent panel changes just the style of its div, so React keeps the mounted panel
  // and its state. The main column is unmounted meanwhile.
  return (
    <div className={styles.workspace} style={{ gridTemplateColumns: `${ICON_RAIL_WIDTH}px minmax(0, 1fr)` }}>
      <SideNav />
      <div className={styles.panes}>
        {projectTreeOpen && <SidePanel />}
        {!isExpanded && <MainColumn />}
        {!isExpanded && <SideTab />}
        {agentPanelOpen && !isExpanded && (
          <ResizeHandle label={t("workspace.agentPanelWidth")} size={agentPanelWidth} onResize={resizeAgentPanel} />
        )}
        {agentPanelOpen && (
          <div
            className={styles.agent}
            style={isExpanded ? { flex: 1, minWidth: 0 } : { width: agentPanelWidth, minWidth: AGENT_PANEL_WIDTH.min }}
          >
            <Suspense>
              <AgentPanel />
            </Suspense>
          </div>
        )}
      </div>
      <StatusBar />
      <CloseQuestion />
    </div>
  );
}

function SidePanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The store's panel name is the key into `sidePanels`, so a panel has to be entered there before
  // it can be chosen.
  const panel = useAppStore((state) => state.activeSidebarPanel);
  const width = useAppStore((state) => state.projectTreeWidth);
  return (
    <>
      <aside className={styles.side} style={{ width, minWidth: PROJECT_TREE_WIDTH.min }}>
        <ErrorBoundary>
          <Suspense fallback={<PageSkeleton variant="sidebar" />}>{sidePanels[panel].view}</Suspense>
        </ErrorBoundary>
      </aside>
      <ResizeHandle label={t("workspace.projectTreeWidth")} size={width} onResize={resizeProjectTree} />
    </>
  );
}

/**
 * The negative tab index lets code or a link move the focus here while the Tab key passes over it.
 * Page and bottom panel have separate error boundaries, so that a failure in one leaves the other
 * standing.
 */
function MainColumn() {
  const bottomPanelOpen = useAppStore((state) => state.bottomPanelOpen);
  return (
    <main className={styles.main} id="main-content" tabIndex={-1}>
      <div className={styles.content}>
        <div className={styles.page}>
          <ErrorBoundary>
            <Suspense fallback={<PageSkeleton />}>
              <MainContent />
            </Suspense>
          </ErrorBoundary>
        </div>
      </div>
      {bottomPanelOpen && (
        <ErrorBoundary>
          <BottomPanel />
        </ErrorBoundary>
      )}
    </main>
  );
}

/** The narrow button between page and agent panel that shows and hides the panel. */
function SideTab() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const agentPanelOpen = useAppStore((state) => state.agentPanelOpen);
  const toggleAgentPanel = useAppStore((state) => state.toggleAgentPanel);
  // One text serves as tooltip and accessible name; whether the panel is open is told by
  // `aria-expanded`, not by the words.
  const label = t("workspace.agentPanel");
  return (
    <div className={styles.edge}>
      <Tooltip label={label} placement="left">
        <button type="button" aria-label={label} aria-expanded={agentPanelOpen} onClick={toggleAgentPanel}>
          <Icon name={agentPanelOpen ? "chevron_right" : "chevron_left"} />
        </button>
      </Tooltip>
    </div>
  );
}

function resizeProjectTree(pixels: number) {
  // The width is read at the time of the call, not at the last drawing, so several small steps of
  // one drag add up.
  const { projectTreeWidth, setProjectTreeWidth } = useAppStore.getState();
  setProjectTreeWidth(projectTreeWidth + pixels);
}

/** The panel stands at the right edge: it grows to the left. */
function resizeAgentPanel(pixels: number) {
  const { agentPanelWidth, setAgentPanelWidth } = useAppStore.getState();
  // A move to the left is negative: at a width of 400, a step of -30 asks for 430.
  setAgentPanelWidth(agentPanelWidth - pixels);
}

/** While the project is shown, the main process follows what other programs change in its folder. */
function useProjectWatch() {
  const path = useAppStore((state) => state.currentProject?.path);
  // The effect depends on the path alone, so a new project object with the same path does not
  // restart the watch. What `watchProject` returns is the effect's cleanup and runs when the path
  // changes or the layout goes.
  useEffect(() => (path ? watchProject(useAppStore.desktop, path) : undefined), [path]);
}

/** One file never stands in both panes. */
function useSplitOfTwoFiles() {
  const collides = useAppStore(splitCollides);
  // The selector yields a boolean, so the effect runs when the collision begins or ends, not at
  // each change of a path.
  useEffect(() => {
    if (collides) useAppStore.getState().setSplit("none");
  }, [collides]);
}
