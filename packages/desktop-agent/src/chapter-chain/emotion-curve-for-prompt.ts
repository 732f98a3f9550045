import { isRecord } from "@tessary/shared-contracts";
import { resolveEpisodeId } from "./artifact-keys";
import { selectEpisodeOutlineWindow } from "./episode-order";
import { curveNear } from "./near-curve-points";

/** In characters of JSON. The whole curve of a long novel would fill a model's context. */
const WHOLE_CURVE_MAX_LENGTH = 20_000;

/** The emotion curve as JSON; of a long one only the points around the run's episode. Without a curve an empty text. */
export function emotionCurveForPrompt(artifacts: Readonly<Record<string, unknown>>): string {
  const curve = artifacts.emotion_curve ?? "";
  const whole = JSON.stringify(curve);
  if (whole.length <= WHOLE_CURVE_MAX_LENGTH || !isRecord(curve)) return whole;
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input) ?? "";
  const planned = selectEpisodeOutlineWindow(artifacts.episode_outlines, episodeId);
  // Without an outline the episode's own id still tells its points.
  const episodes = planned.length > 0 ? planned : [{ id: episodeId }];
  return JSON.stringify(curveNear(curve, episodes, artifacts.scene_graph));
}
