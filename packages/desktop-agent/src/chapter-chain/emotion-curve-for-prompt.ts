import { isRecord, isSceneInEpisode, recordsIn } from "@tessary/shared-contracts";
import { resolveEpisodeId } from "./artifact-keys";
import { selectEpisodeOutlineWindow } from "./episode-order";
import { readSceneGraph } from "./story-artifacts";

type Artifacts = Readonly<Record<string, unknown>>;

/** In characters of JSON. The whole curve of a long novel would fill a model's context. */
const WHOLE_CURVE_MAX_LENGTH = 20_000;

/** The emotion curve as JSON; of a long one only the points around the run's episode. Without a curve an empty text. */
export function emotionCurveForPrompt(artifacts: Artifacts): string {
  const curve = artifacts.emotion_curve ?? "";
  const whole = JSON.stringify(curve);
  if (whole.length <= WHOLE_CURVE_MAX_LENGTH || !isRecord(curve)) return whole;
  const isNear = nearnessOf(artifacts, curve.unit);
  return JSON.stringify({ ...curve, points: recordsIn(curve.points).filter(({ refId }) => isNear(refId)) });
}

/** A point stands for an episode, its chapter or one of its scenes. */
function nearnessOf(artifacts: Artifacts, unit: unknown): (refId: unknown) => boolean {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const episodes = selectEpisodeOutlineWindow(artifacts.episode_outlines, episodeId);
  const episodeIds = episodes.length > 0 ? episodes.map(({ id }) => id) : [episodeId ?? ""];
  const scenes = readSceneGraph(artifacts.scene_graph)?.nodes ?? [];
  const nearScenes = scenes.filter((scene) => episodeIds.some((id) => isSceneInEpisode(scene, id)));
  const near = new Set<unknown>([...episodeIds, ...nearScenes.map(({ id }) => id)]);
  if (unit !== "chapter") return (refId) => near.has(refId);

  // A run does not know the chapters' ids, but they begin with the chapter's number, counted from 1: "第012章-渡口".
  const numbers = new Set(episodes.map(({ index }) => index + 1));
  return (refId) => near.has(refId) || numbers.has(Number(/\d+/.exec(String(refId))?.[0]));
}
