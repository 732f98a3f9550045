import { useEffect } from "react";
import { useAppStore } from "../../store/use-app-store";

/** Shows what another page asked for: the first scene that it names, else the first line. Once. */
export function useIssueFocus(getGrid: () => Element | null): void {
  const targets = useAppStore((state) => state.focusIssueTargets);
  useEffect(() => {
    const grid = getGrid();
    if (!targets?.length || !grid) return;
    const state = useAppStore.getState();
    if (!state.overlayToggles.validation) state.setOverlayToggles({ validation: true });
    const scene = targets.find(({ kind }) => kind === "node");
    const line = targets.find(({ kind }) => kind === "line");
    if (scene) {
      state.setSelectedNodeId(scene.id);
      // The card of a far chapter is drawn once it is selected.
      requestAnimationFrame(() => reveal(grid.querySelector(`.scene-card[data-node-id="${CSS.escape(scene.id)}"]`)));
    } else if (line) {
      state.setFocusedLineId(line.id);
      reveal(grid.querySelector(`[data-lane-id="${CSS.escape(line.id)}"]`));
    }
    state.setFocusIssueTargets(null);
  }, [targets, getGrid]);
}

const reveal = (element: Element | null) => element?.scrollIntoView({ block: "nearest", inline: "nearest" });
