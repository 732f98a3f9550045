import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { readGrowthCurves } from "../story-ledgers/stored-growth-curves";
import { formatIdList } from "../text/id-list";
import { isFilledText, recordsIn } from "../text/record";

/** How many episodes a message names before it only counts them. */
export const MESSAGE_EPISODE_CAP = 5;

/** A character whom episodes are to change, but whose growth nobody has planned. */
export const arcProgressionGapSchema = z.object({
  characterId: nonEmptyText,
  episodeIds: z.array(nonEmptyText).min(1),
  message: nonEmptyText,
});
export type ArcProgressionGap = z.infer<typeof arcProgressionGapSchema>;

export interface ArcCoverageReport {
  /** The number of characters with a curve, however many entries each has. */
  totalCurves: number;
  characterIds: string[];
  progressionsWithoutCurve: ArcProgressionGap[];
}

/** Takes both fields as they were stored and passes over what cannot be read. */
export function findArcCoverageGaps(growthCurveRaw: unknown, episodeOutlines: unknown): ArcCoverageReport {
  const withCurve = new Set(readGrowthCurves(growthCurveRaw)?.map((curve) => curve.character_id));
  const episodesByCharacter = new Map<string, Set<string>>();
  for (const { episodeId, characterId } of plannedProgressions(episodeOutlines)) {
    if (withCurve.has(characterId)) continue;
    const episodes = episodesByCharacter.get(characterId);
    if (episodes) episodes.add(episodeId);
    else episodesByCharacter.set(characterId, new Set([episodeId]));
  }
  return {
    totalCurves: withCurve.size,
    characterIds: [...withCurve],
    progressionsWithoutCurve: [...episodesByCharacter].map(([characterId, episodes]) => {
      const episodeIds = [...episodes];
      const message = `集纲「${formatEpisodeIds(episodeIds)}」为角色「${characterId}」设计了成长走向（character_progressions），但该角色还没有成长曲线（growth_curve）。`;
      return { characterId, episodeIds, message };
    }),
  };
}

export function formatEpisodeIds(episodeIds: readonly string[]): string {
  return formatIdList(episodeIds, MESSAGE_EPISODE_CAP, "集");
}

function plannedProgressions(episodeOutlines: unknown): { episodeId: string; characterId: string }[] {
  return recordsIn(episodeOutlines).flatMap(({ id: episodeId, character_progressions: progressions }) =>
    isFilledText(episodeId)
      ? recordsIn(progressions).flatMap(({ characterId }) =>
          isFilledText(characterId) ? [{ episodeId, characterId }] : [],
        )
      : [],
  );
}
