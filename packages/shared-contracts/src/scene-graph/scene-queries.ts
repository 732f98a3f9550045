import { cardNames } from "../setting-cards/card-names";
import type { SceneGraph, SceneLine, SceneNode } from "./scene-records";

/** The fields of a scene that prompts are given, in the order in which they are written out. */
const SELECTED_SCENE_FIELDS = [
  "id",
  "role",
  "lineTags",
  "storyTime",
  "storyTimeLabel",
  "presentationOrder",
  "presentationSpans",
  "episodeId",
  "outcomeType",
  "pacingRole",
  "actRef",
] as const satisfies (keyof SceneNode)[];
export type SceneSelection = Pick<SceneNode, (typeof SELECTED_SCENE_FIELDS)[number]>;

const SELECTED_LINE_FIELDS = [
  "id",
  "name",
  "topology_role",
  "thread_ref",
  "convergence_target",
  "mice_type",
] as const satisfies (keyof SceneLine)[];
export type LineSelection = Pick<SceneLine, (typeof SELECTED_LINE_FIELDS)[number]>;

/** A scene published across several episodes belongs to each of them. */
export function isSceneInEpisode(scene: SceneNode, episodeId: string): boolean {
  return scene.episodeId === episodeId || !!scene.presentationSpans?.some((span) => span.episodeId === episodeId);
}

/** Lines may be missing from a graph that was read unchecked. */
type Scenes = Pick<SceneGraph, "nodes"> & Partial<Pick<SceneGraph, "lines">>;

/**
 * The scenes that a chapter tells. The copies that an IF branch makes of them carry the same episode, and what happens there
 * instead is no part of the book; but an episode may be the branch's own.
 */
export function scenesOfEpisode(graph: Scenes | null | undefined, episodeId: string | undefined): SceneNode[] {
  if (!graph || !episodeId) return [];
  const scenes = graph.nodes.filter((scene) => isSceneInEpisode(scene, episodeId));
  const told = withoutBranches({ ...graph, nodes: scenes });
  return told.length > 0 ? told : scenes;
}

/** The scenes that lie on other lines than those of IF branches, or on none. */
export function withoutBranches({ nodes, lines = [] }: Scenes): SceneNode[] {
  const branches = new Set(lines.filter((line) => line.topology_role === "if-branch").map(({ id }) => id));
  if (branches.size === 0) return nodes;
  return nodes.filter(({ lineTags }) => !lineTags?.length || lineTags.some((tag) => !branches.has(tag)));
}

/** What an agent has to know of a scene: when it stands where, what happens, and who takes part. */
export interface PromptScene extends SceneSelection, Pick<SceneNode, "title" | "summary"> {
  /** The setting cards that the scene names; one that is not there has no name. */
  cast: { id: string; name?: string }[];
}

/** `cards` as the project stores them. */
export function scenesForPrompt(scenes: readonly SceneNode[], cards: unknown): PromptScene[] {
  const names = cardNames(cards);
  return scenes.map((scene) => ({
    ...select(scene, [...SELECTED_SCENE_FIELDS, "title", "summary"]),
    cast: (scene.assetRefs ?? []).map((id) => {
      const name = names.get(id);
      return name === undefined ? { id } : { id, name };
    }),
  }));
}

export function selectScenesForEpisode(graph: SceneGraph | undefined, episodeId: string | undefined): SceneSelection[] {
  return scenesOfEpisode(graph, episodeId).map((scene) => select(scene, SELECTED_SCENE_FIELDS));
}

export function scenesByAssetRef(graph: SceneGraph | undefined, cardId: string | undefined): SceneSelection[] {
  return selectScenes(graph, cardId, (scene, id) => !!scene.assetRefs?.includes(id));
}

export function scenesByLine(graph: SceneGraph | undefined, lineId: string | undefined): SceneSelection[] {
  return selectScenes(graph, lineId, (scene, id) => scene.lineTags.includes(id));
}

/** The lines anchored on the card itself; the cards that their scenes name do not count. */
export function linesByAssetRef(graph: SceneGraph | undefined, cardId: string | undefined): LineSelection[] {
  if (!graph || !cardId) return [];
  return graph.lines.filter((line) => line.thread_ref === cardId).map((line) => select(line, SELECTED_LINE_FIELDS));
}

function selectScenes(
  graph: SceneGraph | undefined,
  id: string | undefined,
  belongs: (scene: SceneNode, id: string) => boolean,
): SceneSelection[] {
  if (!graph || !id) return [];
  return graph.nodes.filter((scene) => belongs(scene, id)).map((scene) => select(scene, SELECTED_SCENE_FIELDS));
}

/** `record` with only `fields`, in their order; what is absent stays absent. */
function select<Item extends object, Field extends keyof Item>(
  record: Item,
  fields: readonly Field[],
): Pick<Item, Field> {
  const present = fields.filter((field) => record[field] !== undefined);
  // Object.fromEntries forgets which key has which value.
  return Object.fromEntries(present.map((field) => [field, record[field]])) as Pick<Item, Field>;
}
