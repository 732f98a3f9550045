import type { SceneGraphIssueTarget } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";
import { CANVAS_ZOOM_DEFAULT, clampCanvasZoom } from "./canvas-zoom";

/** What is drawn over the canvas. */
export interface StructureOverlayToggles {
  validation: boolean;
  displacement: boolean;
  visibility: boolean;
  emotion: boolean;
  pacing: boolean;
}

export const DEFAULT_OVERLAY_TOGGLES: Readonly<StructureOverlayToggles> = {
  validation: true,
  displacement: true,
  visibility: true,
  emotion: true,
  pacing: false,
};

/** What belongs to the open project. */
interface StructureView {
  selectedNodeId: string | null;
  focusedLineId: string | null;
  drillLevel: string;
  overlayToggles: StructureOverlayToggles;
  /** What another page wants to be shown. The canvas shows it once and clears it. */
  focusIssueTargets: SceneGraphIssueTarget[] | null;
  /** Scenes that stand out for a moment. */
  highlightNodeIds: string[];
  /** The line whose name is being edited. */
  editingLineId: string | null;
  /** Asks for the title field of the selected scene, which clears it. */
  drawerTitleFocus: boolean;
}

/** What the parts of the structure page share of its view. The story itself lies in the creative fields. */
export interface StructureSlice extends StructureView {
  canvasZoom: number;
  legendExpanded: boolean;

  setSelectedNodeId(sceneId: string | null): void;
  setFocusedLineId(lineId: string | null): void;
  setDrillLevel(level: string): void;
  toggleOverlay(overlay: keyof StructureOverlayToggles): void;
  setOverlayToggles(overlays: Partial<StructureOverlayToggles>): void;
  setFocusIssueTargets(targets: SceneGraphIssueTarget[] | null): void;
  setHighlightNodeIds(sceneIds: string[]): void;
  setEditingLineId(lineId: string | null): void;
  setDrawerTitleFocus(focus: boolean): void;
  setCanvasZoom(zoom: number): void;
  resetCanvasZoom(): void;
  toggleLegendExpanded(): void;
}

export const createStructureSlice: CreateSlice<StructureSlice> = (set) => {
  registerProjectReset(() => set(initialView()));

  return {
    ...initialView(),
    canvasZoom: CANVAS_ZOOM_DEFAULT,
    legendExpanded: false,

    setSelectedNodeId: (selectedNodeId) => set({ selectedNodeId }),
    setFocusedLineId: (focusedLineId) => set({ focusedLineId }),
    setDrillLevel: (drillLevel) => set({ drillLevel }),
    toggleOverlay: (overlay) =>
      set(({ overlayToggles }) => ({ overlayToggles: { ...overlayToggles, [overlay]: !overlayToggles[overlay] } })),
    setOverlayToggles: (overlays) =>
      set(({ overlayToggles }) => ({ overlayToggles: { ...overlayToggles, ...overlays } })),
    setFocusIssueTargets: (focusIssueTargets) => set({ focusIssueTargets }),
    setHighlightNodeIds: (highlightNodeIds) => set({ highlightNodeIds }),
    setEditingLineId: (editingLineId) => set({ editingLineId }),
    setDrawerTitleFocus: (drawerTitleFocus) => set({ drawerTitleFocus }),
    setCanvasZoom: (zoom) => set({ canvasZoom: clampCanvasZoom(zoom) }),
    resetCanvasZoom: () => set({ canvasZoom: CANVAS_ZOOM_DEFAULT }),
    toggleLegendExpanded: () => set(({ legendExpanded }) => ({ legendExpanded: !legendExpanded })),
  };
};

const initialView = (): StructureView => ({
  selectedNodeId: null,
  focusedLineId: null,
  drillLevel: "overview",
  overlayToggles: { ...DEFAULT_OVERLAY_TOGGLES },
  focusIssueTargets: null,
  highlightNodeIds: [],
  editingLineId: null,
  drawerTitleFocus: false,
});
