/*
 * Holds the layout of the window: which panels and dialogs are open, how wide they are, which page
 * is active and how the editor area is split. Panel widths and the active page are written to
 * storage as they change and read back when the slice is made; the rest starts from fixed values.
 * The expanded agent panel, the pages and the split compete for the editor area, so the setters
 * here give up one when another takes over. Opening another project resets that area but leaves
 * panels, widths and the active page.
 */
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";
import { storage } from "../storage";
import { useToastStore } from "../toasts";
import { AGENT_PANEL_WIDTH, PROJECT_TREE_WIDTH, type SizeLimits, withinLimits } from "./panel-sizes";

export type PageId =
  | "overview"
  | "outline"
  | "structure"
  | "assets"
  | "setting"
  | "materials"
  | "craft"
  | "decon"
  | "writing"
  | "image_gen";
export type SidebarPanel = "explorer" | "search" | "timeline" | "world";
export type SettingsStartPage = "general" | "model";
export type BottomTab = "output" | "tasks" | "lint";
/** A second file to the right or below, or the outline beside the file tabs. */
export type SplitDirection = "none" | "horizontal" | "vertical" | "outline";

export interface PanelsSlice {
  projectTreeOpen: boolean;
  projectTreeWidth: number;
  activeSidebarPanel: SidebarPanel;
  bottomPanelOpen: boolean;
  activeBottomTab: BottomTab;
  agentPanelOpen: boolean;
  agentPanelWidth: number;
  /** The agent panel fills the editor area, until a page or a file is opened there. */
  agentExpanded: boolean;
  /** By the id of the agent panel's batch groups. A missing one is closed. */
  agentBatchExpanded: Record<string, boolean>;
  activePage: PageId;
  /** Since the project was opened. */
  hasTurnedToPage: boolean;
  /** Whether the editor area shows the page or the file tabs. */
  mainView: "page" | "files";
  splitDirection: SplitDirection;
  splitFilePath: string | null;
  settingsDialogOpen: boolean;
  /** Where the settings open. */
  settingsStartPage: SettingsStartPage;
  aboutDialogOpen: boolean;
  newProjectDialogOpen: boolean;

  toggleProjectTree(): void;
  setProjectTreeWidth(width: number): void;
  setActiveSidebarPanel(panel: SidebarPanel): void;
  toggleBottomPanel(): void;
  setActiveBottomTab(tab: BottomTab): void;
  toggleAgentPanel(): void;
  setAgentPanelOpen(open: boolean): void;
  setAgentPanelWidth(width: number): void;
  toggleAgentExpanded(): void;
  setAgentExpanded(expanded: boolean): void;
  setAgentBatchExpanded(batchId: string, expanded: boolean): void;
  setActivePage(page: PageId): void;
  setMainView(view: "page" | "files"): void;
  /** Without a path, or with that of the active tab, the first other tab is shown beside it. */
  setSplit(direction: SplitDirection, filePath?: string | null): void;
  setSettingsDialogOpen(open: boolean, startPage?: SettingsStartPage): void;
  setAboutDialogOpen(open: boolean): void;
  setNewProjectDialogOpen(open: boolean): void;
}

export const createPanelsSlice: CreateSlice<PanelsSlice> = (set, get) => {
  registerProjectReset(() =>
    set({
      mainView: "page",
      hasTurnedToPage: false,
      splitDirection: "none",
      splitFilePath: null,
      agentExpanded: false,
      agentBatchExpanded: {},
    }),
  );

  // Tells the author in the current language why a split was refused; the locale is read at each
  // call.
  const explain = (key: string) => useToastStore.getState().showToast(translate(get().resolvedLocale, key), "info");

  return {
    projectTreeOpen: true,
    projectTreeWidth: storedSize("projectTreeWidth", PROJECT_TREE_WIDTH),
    activeSidebarPanel: "explorer",
    bottomPanelOpen: false,
    activeBottomTab: "output",
    agentPanelOpen: true,
    agentPanelWidth: storedSize("agentPanelWidth", AGENT_PANEL_WIDTH),
    agentExpanded: false,
    agentBatchExpanded: {},
    activePage: storage.getString("activePage", "overview") as PageId,
    hasTurnedToPage: false,
    mainView: "page",
    splitDirection: "none",
    splitFilePath: null,
    settingsDialogOpen: false,
    settingsStartPage: "general",
    aboutDialogOpen: false,
    newProjectDialogOpen: false,

    toggleProjectTree: () => set(({ projectTreeOpen }) => ({ projectTreeOpen: !projectTreeOpen })),
    // The limited width is what gets stored, so a drag beyond the edge is not brought back at the
    // next start.
    setProjectTreeWidth(width) {
      const projectTreeWidth = withinLimits(width, PROJECT_TREE_WIDTH);
      storage.set("projectTreeWidth", projectTreeWidth);
      set({ projectTreeWidth });
    },
    // Choosing a sidebar panel also opens the tree, since the choice would be invisible otherwise.
    setActiveSidebarPanel: (activeSidebarPanel) => set({ activeSidebarPanel, projectTreeOpen: true }),
    toggleBottomPanel: () => set(({ bottomPanelOpen }) => ({ bottomPanelOpen: !bottomPanelOpen })),
    // Unlike the sidebar, this leaves a closed bottom panel closed.
    setActiveBottomTab: (activeBottomTab) => set({ activeBottomTab }),
    toggleAgentPanel: () => set(({ agentPanelOpen }) => ({ agentPanelOpen: !agentPanelOpen })),
    setAgentPanelOpen: (agentPanelOpen) => set({ agentPanelOpen }),
    setAgentPanelWidth(width) {
      const agentPanelWidth = withinLimits(width, AGENT_PANEL_WIDTH);
      storage.set("agentPanelWidth", agentPanelWidth);
      set({ agentPanelWidth });
    },

    toggleAgentExpanded: () => get().setAgentExpanded(!get().agentExpanded),
    // Expanding ends any split because both need the editor area. Collapsing does not bring the
    // split back.
    setAgentExpanded: (agentExpanded) =>
      set({ agentExpanded, ...(agentExpanded && { splitDirection: "none", splitFilePath: null }) }),
    setAgentBatchExpanded: (batchId, expanded) =>
      set(({ agentBatchExpanded }) => ({ agentBatchExpanded: { ...agentBatchExpanded, [batchId]: expanded } })),

    setActivePage(activePage) {
      storage.set("activePage", activePage);
      // The agent panel is collapsed as well, or it would cover the page just chosen. The split is
      // kept for when the file tabs return.
      set({ activePage, hasTurnedToPage: true, mainView: "page", agentExpanded: false });
    },
    setMainView: (mainView) => set({ mainView }),

    setSplit(splitDirection, filePath) {
      // These two need no second file, so they come before the checks below and also work while
      // the agent panel is expanded.
      if (splitDirection === "none" || splitDirection === "outline") {
        // Turning the split off leaves the main view alone, while the outline needs the file tabs
        // it stands beside.
        set({ splitDirection, splitFilePath: null, ...(splitDirection === "outline" && { mainView: "files" }) });
        return;
      }
      const { agentExpanded, activeFilePath, openFiles } = get();
      // A split with a second file is refused here instead of collapsing the agent panel unasked.
      // The state stays as it was.
      if (agentExpanded) {
        explain("workspace.splitNeedsCollapseWorkbench");
        return;
      }
      // The same file is never shown in both panes.
      const splitFilePath =
        filePath && filePath !== activeFilePath
          ? filePath
          : openFiles.find(({ path }) => path !== activeFilePath)?.path;
      // With no other file open the path is undefined; the former split stays and the author gets
      // a hint.
      if (splitFilePath) set({ splitDirection, splitFilePath, mainView: "files" });
      else explain("fileEditor.splitNeedsSecondFile");
    },

    // A call without a start page goes back to general, and that includes the call that closes the
    // dialog.
    setSettingsDialogOpen: (settingsDialogOpen, settingsStartPage = "general") =>
      set({ settingsDialogOpen, settingsStartPage }),
    setAboutDialogOpen: (aboutDialogOpen) => set({ aboutDialogOpen }),
    setNewProjectDialogOpen: (newProjectDialogOpen) => set({ newProjectDialogOpen }),
  };
};

/**
 * Falls back to the initial size when nothing usable is stored, such as a text or a missing value.
 * The limits are not applied here: a stored 1000 is used as it is until the setter runs.
 */
function storedSize(key: string, { initial }: SizeLimits): number {
  const stored = storage.get(key);
  return typeof stored === "number" && Number.isFinite(stored) ? stored : initial;
}
