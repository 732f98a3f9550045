import {
  clampStoryTime,
  nextIdWithPrefix,
  PENDING_CHAPTER_SENTINEL,
  type PresentationOrder,
  type SceneEdge,
  type SceneEdgeType,
  type SceneGraph,
  type SceneGraphAction,
  type SceneNodeRole,
} from "@tessary/shared-contracts";
import { episodeLookups, resolveSceneChapterRange, type StoredScene, storedEpisodes } from "./scene-chapters";

/** What the functions here read of a scene graph. None of them changes it: the actions do, once they are applied. */
export type SceneGraphParts = Pick<SceneGraph, "nodes" | "lines" | "edges">;

export interface NewScene {
  storyTime: number;
  lineTags: readonly string[];
  role?: SceneNodeRole;
  title?: string;
  presentationOrder?: PresentationOrder;
}

/** The id is none of those in `mentioned` either. */
export function buildAddSceneAction(
  { nodes }: SceneGraphParts,
  scene: NewScene,
  mentioned: readonly WithId[] = [],
): SceneGraphAction {
  const { storyTime, lineTags, role = "normal", title, presentationOrder: order } = scene;
  return {
    op: "add_scene",
    scene: {
      id: nextSceneId([...nodes, ...mentioned]),
      storyTime: clampStoryTime(storyTime),
      role,
      lineTags: [...lineTags],
      ...(title && { title }),
      presentationOrder: { chapter: clampStoryTime(order?.chapter), pos: clampStoryTime(order?.pos) },
    },
  };
}

/** A scene that comes last in its chapter, and happens when that ends. */
export function buildNewSceneAtChapterAction(
  graph: SceneGraphParts,
  chapter: number,
  { focusedLineId, episodes, mentioned }: NewSceneContext = {},
): SceneGraphAction {
  const lineId = resolveDefaultLineId(graph, focusedLineId);
  const scene = {
    storyTime: storyTimeAtEnd(graph, chapter, episodes),
    lineTags: lineId === undefined ? [] : [lineId],
    presentationOrder: { chapter, pos: countScenesInChapter(graph, chapter, episodes) },
  };
  return buildAddSceneAction(graph, scene, mentioned);
}

interface NewSceneContext {
  focusedLineId?: string | null;
  episodes?: unknown;
  mentioned?: readonly WithId[];
}

/** Takes the scene's edges along. */
export function buildRemoveSceneActions(graph: SceneGraphParts, sceneId: string): SceneGraphAction[] {
  if (!graph.nodes.some((scene) => scene.id === sceneId)) return [];
  return [
    ...edgesTouchingNode(graph, sceneId).map(({ id }): SceneGraphAction => ({ op: "remove_edge", id })),
    { op: "remove_scene", id: sceneId },
  ];
}

export const buildAddLineAction = (
  { lines }: SceneGraphParts,
  name: string,
  mentioned: readonly WithId[] = [],
): SceneGraphAction => ({
  op: "add_line",
  line: { id: nextLineId([...lines, ...mentioned]), name, topology_role: "converging" },
});

/** Its scenes stay, without the line's tag. */
export function buildRemoveLineActions({ nodes, lines }: SceneGraphParts, lineId: string): SceneGraphAction[] {
  if (!lines.some((line) => line.id === lineId)) return [];
  const untag = nodes
    .filter((scene) => isOnLine(scene, lineId))
    .map(
      ({ id, lineTags }): SceneGraphAction => ({
        op: "update_scene",
        scene: { id, lineTags: lineTags.filter((tag) => tag !== lineId) },
      }),
    );
  return [...untag, { op: "remove_line", id: lineId }];
}

/** Undefined for an edge from a scene to itself, and for one that is there already. */
export function buildAddEdgeAction(
  { edges }: SceneGraphParts,
  from: string,
  to: string,
  type: SceneEdgeType,
): SceneGraphAction | undefined {
  if (from === to || edges.some((edge) => edge.from === from && edge.to === to)) return undefined;
  return { op: "add_edge", edge: { id: nextEdgeId(edges), from, to, type } };
}

/** The next free position in a chapter. Gaps between the scenes there are not filled. */
export function countScenesInChapter({ nodes }: SceneGraphParts, chapter: number, episodeOutlines?: unknown): number {
  if (!Number.isFinite(chapter)) return 0;
  const column = clampStoryTime(chapter);
  const chapterOf = chapterReader(episodeOutlines);
  const positions = (nodes as StoredScene[])
    .filter((scene) => chapterOf(scene) === column)
    .map((scene) => Math.floor(scene.presentationOrder?.pos ?? Number.NaN));
  return greatest(positions) + 1;
}

function chapterReader(episodeOutlines: unknown): (scene: StoredScene) => number | undefined {
  const lookups = Array.isArray(episodeOutlines) && episodeLookups(storedEpisodes(episodeOutlines));
  return (scene) =>
    lookups ? resolveSceneChapterRange(scene, ...lookups)?.colStart : scene.presentationOrder?.chapter;
}

/**
 * Only behind the last chapter is it later than everything. What is added to an earlier one happens before the rest of the
 * story: its writer is told how things stand then, and what it changes counts from then on.
 */
function storyTimeAtEnd(graph: SceneGraphParts, chapter: number, episodeOutlines: unknown): number {
  const chapterOf = chapterReader(episodeOutlines);
  const placed = graph.nodes.flatMap((scene) => {
    const place = chapterOf(scene);
    return place === undefined || place === PENDING_CHAPTER_SENTINEL ? [] : { place, storyTime: scene.storyTime };
  });
  if (!placed.some(({ place }) => place > chapter)) return nextStoryTime(graph);
  const nearest = greatest(placed.map(({ place }) => place).filter((place) => place <= chapter));
  return greatest(placed.filter(({ place }) => place === nearest).map(({ storyTime }) => storyTime));
}

export const countScenesOnLine = ({ nodes }: SceneGraphParts, lineId: string): number =>
  nodes.filter((scene) => isOnLine(scene, lineId)).length;

export const edgesTouchingNode = ({ edges }: SceneGraphParts, sceneId: string): SceneEdge[] =>
  edges.filter((edge) => edge.from === sceneId || edge.to === sceneId);

export const nextStoryTime = ({ nodes }: SceneGraphParts): number =>
  greatest(nodes.map((scene) => scene.storyTime)) + 1;

/** The line of a new scene. */
export function resolveDefaultLineId({ lines }: SceneGraphParts, focusedLineId?: string | null): string | undefined {
  const line = lines.find(({ id }) => id === focusedLineId) ?? lines.find((other) => other.is_main_thread) ?? lines[0];
  return line?.id;
}

type WithId = { id: string };

export const nextSceneId = (scenes: readonly WithId[]): string => nextIdWithPrefix("S", scenes);
export const nextLineId = (lines: readonly WithId[]): string => nextIdWithPrefix("L", lines);
export const nextEdgeId = (edges: readonly WithId[]): string => nextIdWithPrefix("E", edges);

const isOnLine = (scene: StoredScene, lineId: string): boolean => !!scene.lineTags?.includes(lineId);

/** -1 when none of them is a number. */
const greatest = (numbers: readonly number[]): number =>
  numbers.filter(Number.isFinite).reduce((most, number) => Math.max(most, number), -1);
