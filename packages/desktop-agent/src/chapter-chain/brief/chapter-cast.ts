import {
  type AssetCard,
  buildCoarseScan,
  cardAliases,
  cardNames,
  isFilledText,
  recordsIn,
  type SceneNode,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { isValidPromiseRegistry, readSceneGraph } from "../story-artifacts";
import { filterPromiseRegistryForChapter } from "./promise-tasks";

/** More people than any chapter moves. */
const MOST_CAST = 24;

/** What is planned for a chapter, in words: what the leader wants of it, its outline, its scenes and its promises. */
export function planInWords(
  artifacts: RunSnapshot["artifacts"],
  episodeId: string | undefined,
  leaderBrief: Readonly<Record<string, unknown>> = {},
): string {
  const scenes = scenesOfEpisode(readSceneGraph(artifacts.scene_graph), episodeId);
  const outline = recordsIn(artifacts.episode_outlines).find(({ id }) => id === episodeId);
  const { promises } = promisesOf(artifacts, episodeId, scenes);
  const texts = [scenes, promises].flatMap((planned) => planned.map(({ title, summary }) => [title, summary]));
  return JSON.stringify([leaderBrief, outline, texts]);
}

/** Whom a chapter's agents have to know, by card: those that its plan names, then those that its texts speak of. */
export function chapterCast(
  artifacts: RunSnapshot["artifacts"],
  episodeId: string | undefined,
  leaderBrief: Readonly<Record<string, unknown>> = {},
): string[] {
  const cards = recordsIn(artifacts.asset_cards);
  const scenes = scenesOfEpisode(readSceneGraph(artifacts.scene_graph), episodeId);
  const outline = recordsIn(artifacts.episode_outlines).find(({ id }) => id === episodeId);
  const known = cardNames(cards);
  const cast = [
    ...scenes.flatMap(({ assetRefs = [] }) => assetRefs),
    ...recordsIn(outline?.character_progressions).map(({ characterId }) => characterId),
    ...promisesOf(artifacts, episodeId, scenes).promises.flatMap(({ related_asset_ids }) => related_asset_ids),
    ...cardsNamedIn(planInWords(artifacts, episodeId, leaderBrief), cards),
  ];
  return [...new Set(cast)].filter((id): id is string => isFilledText(id) && known.has(id)).slice(0, MOST_CAST);
}

/** By id, those named most often first. `cards` as the project stores them. */
export function cardsNamedIn(text: string, cards: unknown): string[] {
  const index = recordsIn(cards).flatMap((card) => {
    const { id, name } = card;
    // Damaged cards were left out before, and aliases are looked at one by one.
    return isFilledText(id) && isFilledText(name) ? { entryId: id, name, aliases: cardAliases(card as AssetCard) } : [];
  });
  return [...buildCoarseScan(text, index)].sort(([, one], [, other]) => other - one).map(([id]) => id);
}

function promisesOf(
  { promise_registry }: RunSnapshot["artifacts"],
  episodeId: string | undefined,
  scenes: SceneNode[],
) {
  const registry = isValidPromiseRegistry(promise_registry) ? promise_registry : undefined;
  return filterPromiseRegistryForChapter(registry, episodeId, new Set(scenes.map(({ id }) => id)));
}
