/*
 * Turns the director's reply into changes to the two stored plans, the information release and the
 * emotion curve. Both ways run alike: parse the reply, drop what belongs to other chapters, merge
 * the rest into the stored plan or a fresh one if that is invalid, and list an action for each
 * scene touched. Nothing is written here; the caller gets the merged plan and the actions
 * together.
 */
import {
  type BriefEmotionTarget,
  type EmotionCurve,
  emotionCurveSchema,
  type InfoReleaseMap,
  infoReleaseMapSchema,
  parseDirectorEmotion,
  parseDirectorInfoRelease,
} from "@tessary/shared-contracts";
import { isValidEmotionCurve, isValidInfoReleaseMap } from "../chapter-chain/story-artifacts";
import { logger } from "../runs/logger";
import { mergeDirectorEmotionPoints, mergeDirectorEntries } from "./merge-plans";

/** A plan with the director's part in it, and the actions that bring the stored one to it. */
export interface ChangedPlan<Plan> {
  merged: Plan;
  actions: object[];
}

export interface PlannedScenes {
  episodeId: string;
  sceneIds: ReadonlySet<string>;
}

export function planInfoRelease(
  reply: string,
  stored: unknown,
  chapter: PlannedScenes,
): ChangedPlan<InfoReleaseMap> | undefined {
  const directives = ofChapter(parseDirectorInfoRelease(reply), ({ sceneRef }) => sceneRef, chapter);
  // No usable directive means no change at all, so the caller gets neither a plan nor actions.
  if (directives.length === 0) return undefined;
  const map = isValidInfoReleaseMap(stored) ? stored : infoReleaseMapSchema.parse({ updatedBy: "agent" });
  const merged = mergeDirectorEntries(map, directives, chapter.episodeId);
  // Takes the entries from the merged plan, because a directive alone lacks the id and the
  // author's fields. Two directives for one scene find the same object, which the set keeps once:
  // s1, s1, s2 give two actions.
  const entries = new Set(
    directives.map(({ sceneRef }) => merged.entries.find((entry) => entry.sceneRef === sceneRef)),
  );
  return { merged, actions: Array.from(entries, (entry) => ({ op: "update_entry", entry })) };
}

export interface PlannedEmotion {
  curve?: ChangedPlan<EmotionCurve>;
  /** Where the whole chapter is to take the reader. */
  target?: BriefEmotionTarget;
}

export function planEmotion(reply: string, stored: unknown, chapter: PlannedScenes): PlannedEmotion {
  const { emotionPoints, emotionTarget: target } = parseDirectorEmotion(reply);
  const points = ofChapter(emotionPoints, ({ refId }) => refId, chapter);
  // The target concerns the chapter as a whole and is returned even when no point is left.
  if (points.length === 0) return { target };
  const curve = isValidEmotionCurve(stored) ? stored : emotionCurveSchema.parse({ unit: "scene" });
  const merged = mergeDirectorEmotionPoints(curve, points);
  // Of several points for one scene the last stays, so each scene gets a single action.
  const changed = new Map(points.map((point) => [point.refId, point]));
  const actions = Array.from(changed.values(), (point) => ({ op: "update_point", point }));
  return { curve: { merged, actions }, target };
}

/** The director knows the whole story, but plans this chapter alone. */
function ofChapter<Item>(
  items: readonly Item[],
  sceneOf: (item: Item) => string,
  { episodeId, sceneIds }: PlannedScenes,
): Item[] {
  // Holds one id per dropped item, so a scene may appear in the log more than once.
  const dropped = items.map(sceneOf).filter((id) => !sceneIds.has(id));
  if (dropped.length > 0) {
    const details = { episodeId, dropped: dropped.length, total: items.length, scenes: dropped };
    logger.warn(details, "director: plans for scenes outside the chapter were dropped");
  }
  return items.filter((item) => sceneIds.has(sceneOf(item)));
}
