import type { SceneGraph } from "../scene-graph/scene-records";
import type { AssetCard } from "../setting-cards/card-records";
import type { EpisodeOutline } from "../story-planning/episode-outlines";
import { formatIdList } from "../text/id-list";

/** How many scenes a message names before it only counts them. */
export const MESSAGE_SCENE_CAP = 5;

/** A place where the scenes and the setting cards do not meet. The message is for the author and the leader. */
export type SettingCoverageGap =
  | { kind: "dangling_ref"; sceneIds: string[]; ref: string; severity: "warning"; message: string }
  | { kind: "scene_no_refs"; sceneIds: string[]; severity: "info"; message: string };

type CardId = Pick<AssetCard, "id">;

/** First the cards that scenes name but nobody has made, then the scenes that name no card. */
export function findSettingCoverageGaps(
  sceneGraph: SceneGraph | undefined,
  assetCards: readonly CardId[] | undefined,
): SettingCoverageGap[] {
  const known = cardIds(assetCards);
  const scenesByMissingCard = new Map<string, string[]>();
  const bareScenes: string[] = [];
  for (const { id, assetRefs = [] } of sceneGraph?.nodes ?? []) {
    if (assetRefs.length === 0) bareScenes.push(id);
    for (const ref of new Set(assetRefs)) {
      if (known.has(ref)) continue;
      const scenes = scenesByMissingCard.get(ref);
      if (scenes) scenes.push(id);
      else scenesByMissingCard.set(ref, [id]);
    }
  }
  return [
    ...Array.from(scenesByMissingCard, ([ref, sceneIds]): SettingCoverageGap => {
      const message = `场景「${formatSceneIds(sceneIds)}」引用的设定卡「${ref}」不存在，需要补建这张卡或修正引用。`;
      return { kind: "dangling_ref", sceneIds, ref, severity: "warning", message };
    }),
    ...bareScenes.map((id): SettingCoverageGap => {
      const message = `场景「${id}」还没有标注涉及的设定卡（assetRefs 缺省或为空）。`;
      return { kind: "scene_no_refs", sceneIds: [id], severity: "info", message };
    }),
  ];
}

/** The characters whom the episode is to change although they have no card. */
export function findUnanchoredCharacterProgressions(
  episode: Partial<Pick<EpisodeOutline, "character_progressions">> | undefined,
  assetCards: readonly CardId[] | undefined,
): string[] {
  const known = cardIds(assetCards);
  const characters = new Set(episode?.character_progressions?.map(({ characterId }) => characterId));
  return [...characters].filter((id) => !known.has(id));
}

export function countCharacterCards(assetCards: readonly Pick<AssetCard, "type">[] | undefined): number {
  return assetCards?.filter((card) => card.type === "character").length ?? 0;
}

export function formatSceneIds(sceneIds: readonly string[]): string {
  return formatIdList(sceneIds, MESSAGE_SCENE_CAP, "场");
}

function cardIds(assetCards: readonly CardId[] | undefined): ReadonlySet<string> {
  return new Set(assetCards?.map((card) => card.id));
}
