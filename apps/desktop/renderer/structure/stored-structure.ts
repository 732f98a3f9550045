import {
  groupByKey,
  type OutlinePhase,
  outlineV2Schema,
  type SceneGraph,
  type SceneNode,
  saysTheSame,
} from "@tessary/shared-contracts";
import { useDeferredValue } from "react";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import {
  type ChipLayout,
  deriveChipLayout,
  deriveLayoutEdges,
  deriveWorkbenchLayout,
  type WorkbenchLayout,
} from "../store/scene-graph/workbench-layout";
import { useAppStore } from "../store/use-app-store";
import { sceneGraphOf } from "./scene-graph-edit";
import { EVERY_TRACK } from "./tracks-in-view";
import { buildChapterVolumeKey, type VolumeBand, volumeBandsFromEpisodes } from "./volume-bands";

// What the parts of the page derive from the stored fields, once for all of them.

/** With all texts, for whoever edits them. */
export const useStoredSceneGraph = () => sceneGraphOf(useAppStore((state) => state.creativeFields.scene_graph));

/**
 * As it is drawn, which is without summaries. What is derived from thousands of scenes follows in steps of its own, so that
 * nobody who types in one of them waits for it.
 */
export const useSceneGraph = () =>
  useDeferredValue(useAppStore((state) => drawnGraph(sceneGraphOf(state.creativeFields.scene_graph))));

export const useEpisodes = (): unknown =>
  useDeferredValue(useAppStore((state) => state.creativeFields.episode_outlines));

/** The layout of the causal half and of the minimap, with the rows and columns of both halves. */
export function usePageLayout(): WorkbenchLayout {
  const graph = useSceneGraph();
  const episodes = useEpisodes();
  return graph ? layoutOf(graph, episodes) : EMPTY_LAYOUT;
}

export const EMPTY_LAYOUT: WorkbenchLayout = {
  rows: [],
  cols: [],
  chapterTrackCount: 0,
  causalSlots: new Map(),
  causalPending: new Map(),
  primaryCellByNode: new Map(),
};

/** Derives anew only when what it is given has changed: many parts of the page ask for the same. */
function keepLatest<Given extends readonly unknown[], Result>(
  derive: (...given: Given) => Result,
  keepKnown: (previous: Result, next: Result) => Result = (_, next) => next,
): (...given: Given) => Result {
  let latest: { given: Given; result: Result } | undefined;
  return (...given) => {
    if (!latest?.given.every((value, at) => value === given[at])) {
      const result = derive(...given);
      latest = { given, result: latest ? keepKnown(latest.result, result) : result };
    }
    return latest.result;
  };
}

/** The same object for as long as nothing but summaries changes. */
const drawnGraph = keepLatest(
  (graph: SceneGraph | undefined) => graph,
  (previous, next) => (previous && next && isDrawnAlike(previous, next) ? previous : next),
);

function isDrawnAlike({ nodes: former, ...others }: SceneGraph, { nodes, ...nextOthers }: SceneGraph): boolean {
  const isAlike = (scene: SceneNode, at: number) =>
    scene === former[at] || saysTheSame({ ...scene, summary: undefined }, { ...former[at], summary: undefined });
  return nodes.length === former.length && saysTheSame(others, nextOthers) && nodes.every(isAlike);
}

// After an edit, all cells that say what they said before are the same objects: of thousands of cards, few draw anew.

const layoutOf = keepLatest(deriveWorkbenchLayout, (previous, next) => ({
  ...next,
  rows: keepUnchanged(previous.rows, next.rows) as WorkbenchLayout["rows"],
  cols: keepUnchanged(previous.cols, next.cols) as WorkbenchLayout["cols"],
  causalSlots: keepEntries(previous.causalSlots, next.causalSlots),
  causalPending: keepEntries(previous.causalPending, next.causalPending),
}));

export const edgesOf = keepLatest(deriveLayoutEdges);

/** The scenes of the chapter half. */
export const chipsOf = keepLatest(deriveChipLayout, (previous, next) => ({
  slots: keepEntries(previous.slots, next.slots),
  pendingByLine: keepEntries(previous.pendingByLine, next.pendingByLine),
}));

/** As `keepUnchanged`, for the values of a map. */
export function keepEntries<Value>(previous: ReadonlyMap<string, Value>, next: Map<string, Value>): Map<string, Value> {
  for (const [key, value] of next) next.set(key, keepUnchanged(previous.get(key), value) as Value);
  return next;
}

/** The chips of each scene, on all its lines. Those that wait for a chapter are left out. */
export const chipsByScene = keepLatest(({ slots }: ChipLayout) =>
  groupByKey([...slots.values()].flat(), ({ nodeId }) => nodeId),
);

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

/** Those that cover one of these chapters. */
export function useVolumeBands({ from, to } = EVERY_TRACK): readonly VolumeBand[] {
  const phases = useOutlinePhases();
  const episodes = useEpisodes();
  const bands = phases.length > 0 ? bandsOf(episodes, phases) : NO_BANDS;
  return bands.filter(({ fromCol, toCol }) => fromCol < to && toCol >= from);
}

const bandsOf = keepLatest(volumeBandsFromEpisodes);

/** The volume of each chapter. */
export const volumesOf = keepLatest(buildChapterVolumeKey);
