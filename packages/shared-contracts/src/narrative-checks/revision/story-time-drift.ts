import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { scenesOfEpisode } from "../../scene-graph/scene-queries";
import type { SceneGraph } from "../../scene-graph/scene-records";

/** How far outside its scenes a chapter may reach before it counts as drift. */
export const STORYTIME_DRIFT_TOLERANCE = 0;

/** The chapter told of something that happens before or after all of its planned scenes. */
export const storyTimeDriftWarningSchema = z.object({
  sliceId: nonEmptyText,
  storyTime: z.number().int(),
  direction: z.enum(["before", "after"]),
  windowMin: z.number().int(),
  windowMax: z.number().int(),
});
export type StoryTimeDriftWarning = z.infer<typeof storyTimeDriftWarningSchema>;

export interface StoryTimeWindow {
  min: number;
  max: number;
}

/** The story time that the planned scenes of an episode cover; undefined when it has none. */
export function computeChapterSceneWindow(
  sceneGraph: SceneGraph | null | undefined,
  episodeId: string | undefined,
): StoryTimeWindow | undefined {
  if (!sceneGraph || !episodeId) return undefined;
  let window: StoryTimeWindow | undefined;
  for (const scene of scenesOfEpisode(sceneGraph, episodeId)) {
    const { min, max } = window ?? { min: scene.storyTime, max: scene.storyTime };
    window = { min: Math.min(min, scene.storyTime), max: Math.max(max, scene.storyTime) };
  }
  return window;
}

export function detectStoryTimeDrift(
  sceneGraph: SceneGraph | null | undefined,
  episodeId: string | undefined,
  slices: readonly { sliceId: string; storyTime: number }[],
  tolerance = STORYTIME_DRIFT_TOLERANCE,
): StoryTimeDriftWarning[] {
  const window = computeChapterSceneWindow(sceneGraph, episodeId);
  if (!window) return [];
  const { min: windowMin, max: windowMax } = window;
  return slices.flatMap(({ sliceId, storyTime }): StoryTimeDriftWarning[] => {
    const warn = (direction: StoryTimeDriftWarning["direction"]) => [
      { sliceId, storyTime, direction, windowMin, windowMax },
    ];
    if (storyTime < windowMin - tolerance) return warn("before");
    return storyTime > windowMax + tolerance ? warn("after") : [];
  });
}
