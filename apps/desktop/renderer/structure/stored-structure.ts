import { type OutlinePhase, outlineV2Schema } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import { deriveWorkbenchLayout, type WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { useAppStore } from "../store/use-app-store";
import { sceneGraphOf } from "./scene-graph-edit";
import { type VolumeBand, volumeBandsFromEpisodes } from "./volume-bands";

// What the parts of the page derive from the stored fields, once for all of them.

export const useSceneGraph = () => sceneGraphOf(useAppStore((state) => state.creativeFields.scene_graph));

export const useEpisodes = (): unknown => useAppStore((state) => state.creativeFields.episode_outlines);

/** The layout of both halves, the links between them and the minimap. */
export function usePageLayout(): WorkbenchLayout {
  const graph = useSceneGraph();
  const episodes = useEpisodes();
  return graph ? layoutOf(graph, episodes) : EMPTY_LAYOUT;
}

export const EMPTY_LAYOUT: WorkbenchLayout = {
  rows: [],
  cols: [],
  chapterTrackCount: 0,
  slots: new Map(),
  pendingByLine: new Map(),
  causalSlots: new Map(),
  causalPending: new Map(),
  primaryCellByNode: new Map(),
  edges: [],
};

let latest: { graph: object; episodes: unknown; layout: WorkbenchLayout } | undefined;

function layoutOf(graph: Parameters<typeof deriveWorkbenchLayout>[0], episodes: unknown): WorkbenchLayout {
  if (latest?.graph !== graph || latest.episodes !== episodes) {
    const layout = deriveWorkbenchLayout(graph, episodes);
    latest = { graph, episodes, layout: latest ? withKnownCells(latest.layout, layout) : layout };
  }
  return latest.layout;
}

/** After an edit, all cells that say what they said before are the same objects: of thousands of cards, few draw anew. */
function withKnownCells(previous: WorkbenchLayout, next: WorkbenchLayout): WorkbenchLayout {
  return {
    ...next,
    rows: keepUnchanged(previous.rows, next.rows) as WorkbenchLayout["rows"],
    cols: keepUnchanged(previous.cols, next.cols) as WorkbenchLayout["cols"],
    slots: keepEntries(previous.slots, next.slots),
    pendingByLine: keepEntries(previous.pendingByLine, next.pendingByLine),
    causalSlots: keepEntries(previous.causalSlots, next.causalSlots),
    causalPending: keepEntries(previous.causalPending, next.causalPending),
  };
}

/** As `keepUnchanged`, for the values of a map. */
export function keepEntries<Value>(previous: ReadonlyMap<string, Value>, next: Map<string, Value>): Map<string, Value> {
  for (const [key, value] of next) next.set(key, keepUnchanged(previous.get(key), value) as Value);
  return next;
}

const NO_PHASES: readonly OutlinePhase[] = [];
const NO_BANDS: readonly VolumeBand[] = [];

/** The volumes. An outline that does not keep to its schema has none. */
export function useOutlinePhases(): readonly OutlinePhase[] {
  const outline = useAppStore((state) => state.creativeFields.outline);
  return typeof outline === "object" && outline ? parsedPhases(outline) : NO_PHASES;
}

const parsedPhases = oncePerValue(
  (outline): readonly OutlinePhase[] => outlineV2Schema.safeParse(outline).data?.phases ?? NO_PHASES,
);

export function useVolumeBands(): readonly VolumeBand[] {
  const phases = useOutlinePhases();
  const episodes = useEpisodes();
  return useMemo(() => (phases.length > 0 ? volumeBandsFromEpisodes(episodes, phases) : NO_BANDS), [episodes, phases]);
}
