/*
 * Lists the setting cards that a chapter refers to but the story lacks. Two sources are joined:
 * references of the chapter's scenes, capped, and characters in its outline, uncapped. Either can
 * yield lines without the other.
 */
import {
  type AssetCard,
  findSettingCoverageGaps,
  findUnanchoredCharacterProgressions,
  isFilledText,
  recordOf,
  recordsIn,
  type SceneGraph,
  scenesOfEpisode,
} from "@tessary/shared-contracts";

const GAP_LINE_CAP = 5;

/**
 * Which setting cards the chapter's scenes and characters lack: empty, or lines that follow a refusal. Cards and outline
 * come as they were stored, unchecked.
 */
export function formatChapterCoverageGaps(
  sceneGraph: SceneGraph | undefined,
  assetCards: unknown,
  episodeId: string,
  episode: unknown,
): string {
  const cards = recordsIn(assetCards).filter((card): card is Pick<AssetCard, "id"> => isFilledText(card.id));
  const lines = [...missingCardLines(sceneGraph, cards, episodeId), ...characterLines(episode, cards)];
  return lines.length > 0 ? ["", "本章设定缺口（warning 附注）：", ...lines].join("\n") : "";
}

function missingCardLines(
  sceneGraph: SceneGraph | undefined,
  cards: readonly Pick<AssetCard, "id">[],
  episodeId: string,
): string[] {
  const scenes = scenesOfEpisode(sceneGraph, episodeId);
  if (scenes.length === 0) return [];
  const own = new Set(scenes.map(({ id }) => id));
  // The whole graph is searched, then narrowed to dangling references that touch at least one
  // scene of this chapter.
  const gaps = findSettingCoverageGaps(sceneGraph, cards).filter(
    ({ kind, sceneIds }) => kind === "dangling_ref" && sceneIds.some((id) => own.has(id)),
  );
  const lines = gaps.slice(0, GAP_LINE_CAP).map(({ message }) => `· ${message}`);
  // The count covers all gaps: seven give five lines and a sixth that says 7.
  if (gaps.length > GAP_LINE_CAP) lines.push(`· ……等共 ${gaps.length} 条缺口（此处列前 ${GAP_LINE_CAP} 条）`);
  return lines;
}

function characterLines(episode: unknown, cards: readonly Pick<AssetCard, "id">[]): string[] {
  // Only `characterId` is taken from the unchecked record; `from` and `to` are there to complete
  // the shape. Entries without a filled id drop out.
  const character_progressions = recordsIn(recordOf(episode)?.character_progressions).flatMap(({ characterId }) =>
    isFilledText(characterId) ? [{ characterId, from: "", to: "" }] : [],
  );
  return findUnanchoredCharacterProgressions({ character_progressions }, cards).map(
    (id) => `· 本章集纲为人物「${id}」排了进展，但没有对应角色卡——建基础卡或修引用（asset_cards_update）。`,
  );
}
