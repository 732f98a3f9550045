import type { SceneEdge, SceneEdgeType, SceneGraph, SceneLine, SceneNodeRole } from "@tessary/shared-contracts";
import { deriveReorderedByNode, readingOrder, storyOrder } from "./reading-order";
import {
  chapterInBounds,
  episodeLookups,
  episodeTrackCountOf,
  resolveSceneChapterRange,
  type SceneChapterRange,
  type StoredEpisode,
  type StoredScene,
  storedEpisodes,
} from "./scene-chapters";

/** The column of the scenes that wait for a chapter. */
export const PENDING_COLUMN_SENTINEL = -1;

/** Pixels at zoom 1. */
export const WORKBENCH_GEOMETRY = {
  /** A column grows with its content, up to the width of a chip. */
  chapterMinWidth: 108,
  chipMaxWidth: 212,
  pendingColumnWidth: 220,
  /** How many pending chips are seen before the stack scrolls. */
  pendingStackVisibleCount: 3,
} as const;

/** Rows follow this order. A line of another role comes last. */
export const TOPOLOGY_PRIORITY: Readonly<Record<string, number>> = {
  converging: 0,
  "parallel-worldview": 1,
  offline: 2,
  "if-branch": 3,
  side: 4,
};

/** One scene on one of its lines. */
interface PlacedScene {
  nodeId: string;
  lineId: string;
  role?: SceneNodeRole;
  title?: string;
  /** The scene also stands on other lines. */
  multiline: boolean;
}

/** Of the chapter view. */
export type LayoutChip = PendingChip | ChapterChip;
interface PendingChip extends PlacedScene {
  /** The scene's place in reading order, from 0. */
  readIndex: number;
  pending: true;
}
interface ChapterChip extends Omit<PendingChip, "pending"> {
  pending: false;
  colStart: number;
  colEnd: number;
  /** Its place in reading order contradicts its story time. */
  reordered: boolean;
}

/** Of the causal view. */
export interface CausalCard extends PlacedScene {
  colValue: number;
  /** The place in its cell's stack, from 0. */
  subIndex: number;
}

export type PrimaryCell = Pick<CausalCard, "lineId" | "colValue" | "subIndex">;

export interface LayoutEdge {
  edgeId: string;
  type: SceneEdgeType;
  from: PrimaryCell;
  to: PrimaryCell;
}

/** The scene graph as a grid: a row a line, a column a chapter. Cells are found by `bucketKey`. */
export interface WorkbenchLayout {
  /** The last one has neither id nor name, where scenes stand on no line. */
  rows: { lineId: string; name: string }[];
  cols: { index: number; title: string }[];
  /** Also counts chapters that no episode stands for. */
  chapterTrackCount: number;
  /** In the order of story time, as are `causalPending`. */
  causalSlots: Map<string, CausalCard[]>;
  causalPending: Map<string, CausalCard[]>;
  /** Where a scene's edges begin and end: on the first of its lines. */
  primaryCellByNode: Map<string, PrimaryCell>;
}

/** The scenes of the chapter view, in the same grid and in reading order. */
export interface ChipLayout {
  /** A scene of several chapters stands in its first. */
  slots: Map<string, ChapterChip[]>;
  pendingByLine: Map<string, PendingChip[]>;
}

type ScenesAndLines = Pick<SceneGraph, "nodes" | "lines">;

export const bucketKey = (lineId: string, column: number): string => `${lineId}|${column}`;

export function deriveWorkbenchLayout({ nodes, lines }: ScenesAndLines, episodeOutlines: unknown): WorkbenchLayout {
  const episodes = episodesInOrder(episodeOutlines);
  const layout: WorkbenchLayout = {
    rows: orderLinesByPriority(lines),
    cols: episodes.map(({ index, title }) => ({ index, title })),
    chapterTrackCount: episodeTrackCountOf(episodes),
    causalSlots: new Map(),
    causalPending: new Map(),
    primaryCellByNode: new Map(),
  };
  const places = placesOf(nodes, lines, episodes);
  if (places.some(({ lineIds }) => lineIds === ON_NO_LINE)) layout.rows.push({ lineId: NO_LINE, name: "" });
  stackCards(layout, nodes, places);
  return layout;
}

// What is not seen first is derived for itself: in a long work each part takes a while.

export function deriveLayoutEdges(
  edges: readonly SceneEdge[],
  { primaryCellByNode }: Pick<WorkbenchLayout, "primaryCellByNode">,
): LayoutEdge[] {
  const placed: LayoutEdge[] = [];
  for (const { id: edgeId, type, from: fromId, to: toId } of edges) {
    const from = primaryCellByNode.get(fromId);
    const to = primaryCellByNode.get(toId);
    if (from && to) placed.push({ edgeId, type, from, to });
  }
  return placed;
}

export function deriveChipLayout({ nodes, lines }: ScenesAndLines, episodeOutlines: unknown): ChipLayout {
  const layout: ChipLayout = { slots: new Map(), pendingByLine: new Map() };
  placeChips(layout, nodes, placesOf(nodes, lines, episodesInOrder(episodeOutlines)));
  return layout;
}

const episodesInOrder = (episodeOutlines: unknown): StoredEpisode[] =>
  storedEpisodes(episodeOutlines)
    .filter(({ index }) => chapterInBounds(index))
    .sort((a, b) => a.index - b.index);

interface ScenePlace {
  /** The lines on which the scene stands, the primary one first. */
  lineIds: readonly string[];
  range: SceneChapterRange | undefined;
}

function placesOf(
  scenes: readonly StoredScene[],
  lines: readonly SceneLine[],
  episodes: readonly StoredEpisode[],
): ScenePlace[] {
  const lookups = episodeLookups(episodes);
  const knownLines = new Set(lines.map(({ id }) => id));
  return scenes.map((scene) => ({
    lineIds: linesOf(scene, knownLines),
    range: resolveSceneChapterRange(scene, ...lookups),
  }));
}

/** A scene whose last line was deleted, or that an agent has put on none, is written like any other, and has to be seen. */
const NO_LINE = "";
const ON_NO_LINE: readonly string[] = [NO_LINE];

function linesOf({ lineTags = [] }: StoredScene, known: ReadonlySet<string>): readonly string[] {
  const isOnOneLine = lineTags.length === 1 && lineTags.every((tag) => known.has(tag));
  if (isOnOneLine) return lineTags;
  const lineIds = [...new Set(lineTags)].filter((tag) => known.has(tag));
  return lineIds.length > 0 ? lineIds : ON_NO_LINE;
}

// Scenes are many. Both functions put them in order once, so that a bucket only has to grow, and write records out:
// spreading one into another takes several times as long. A list that begins empty reserves room for a dozen more.

function placeChips(layout: ChipLayout, scenes: readonly StoredScene[], places: readonly ScenePlace[]): void {
  const order = readingOrder(scenes);
  const reorderedNodes = deriveReorderedByNode(scenes, order);
  let readIndex = -1;
  for (const at of order) {
    readIndex++;
    const scene = scenes[at];
    const place = places[at];
    if (!scene || !place) continue;
    const { id: nodeId, role, title } = scene;
    const { lineIds, range } = place;
    const multiline = lineIds.length > 1;
    if (!range) {
      for (const lineId of lineIds) {
        addTo(layout.pendingByLine, lineId, { nodeId, lineId, role, title, multiline, readIndex, pending: true });
      }
      continue;
    }
    const { colStart, colEnd } = range;
    const reordered = reorderedNodes.has(nodeId);
    for (const lineId of lineIds) {
      const pending = false;
      const chip = { nodeId, lineId, role, title, multiline, readIndex, pending, colStart, colEnd, reordered } as const;
      addTo(layout.slots, bucketKey(lineId, colStart), chip);
    }
  }
}

function stackCards(layout: WorkbenchLayout, scenes: readonly StoredScene[], places: readonly ScenePlace[]): void {
  for (const at of storyOrder(scenes)) {
    const scene = scenes[at];
    const place = places[at];
    if (!scene || !place) continue;
    const { id: nodeId, role, title } = scene;
    const { lineIds, range } = place;
    const multiline = lineIds.length > 1;
    const colValue = range?.colStart ?? PENDING_COLUMN_SENTINEL;
    const stacks = range ? layout.causalSlots : layout.causalPending;
    for (const lineId of lineIds) {
      const key = bucketKey(lineId, colValue);
      const stack = stacks.get(key);
      const card = { nodeId, lineId, role, title, multiline, colValue, subIndex: stack?.length ?? 0 };
      if (stack) stack.push(card);
      else stacks.set(key, [card]);
      if (lineId === lineIds[0]) layout.primaryCellByNode.set(nodeId, card);
    }
  }
}

/** Main threads first, then by topology role, then as they are stored. */
export function orderLinesByPriority(lines: readonly SceneLine[]): WorkbenchLayout["rows"] {
  const priority = ({ is_main_thread, topology_role }: SceneLine) =>
    (TOPOLOGY_PRIORITY[topology_role] ?? 99) - (is_main_thread ? 100 : 0);
  return lines.toSorted((a, b) => priority(a) - priority(b)).map(({ id, name }) => ({ lineId: id, name }));
}

function addTo<Item>(buckets: Map<string, Item[]>, key: string, item: Item): void {
  const bucket = buckets.get(key);
  if (bucket) bucket.push(item);
  else buckets.set(key, [item]);
}
