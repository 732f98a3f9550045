import { recordOf, recordsIn } from "../text/record";

/** They tell of scenes, lines and episodes by their ids. */
const FIELDS = [
  "growth_curve",
  "pacing_curve",
  "emotion_curve",
  "promise_registry",
  "info_release_map",
  "arc_registry",
] as const;

/**
 * The ids of this form that the plan still speaks of, whether or not their things are there: a new scene under the id of a
 * deleted one would inherit its mood, its promises and what the reader learns in it.
 */
export function mentionedIds(prefix: string, plan: Readonly<Record<string, unknown>>): { id: string }[] {
  const scenes = recordsIn(recordOf(plan.scene_graph)?.nodes).map((scene) => [
    scene.episodeId,
    scene.presentationSpans,
    scene.lineTags,
  ]);
  const text = JSON.stringify([scenes, ...FIELDS.map((field) => plan[field])]);
  return [...text.matchAll(new RegExp(`"(${prefix}-\\d+)"`, "g"))].map(([, id = ""]) => ({ id }));
}
