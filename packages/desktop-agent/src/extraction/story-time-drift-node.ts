/*
 * Compares the story times given to a chapter's world events with the times of its planned scenes,
 * and reports the ones that fall outside. Everything comes from the run's artifacts: first the
 * episode id, then the events, then the scene graph. If either of the first two cannot be had, the
 * check ends early with a reason. Drift is reported in the artifact and the log and does not stop
 * the chain.
 */
import {
  computeChapterSceneWindow,
  detectStoryTimeDrift,
  isFilledText,
  listOf,
  recordOf,
  recordsIn,
  type StoryTimeDriftWarning,
} from "@tessary/shared-contracts";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";

const STATE_KEY = "storytime_drift";

/**
 * No artifact is declared as required, because the check handles absent input itself by returning
 * a skipped result.
 */
const CONTRACT: NodeContract = {
  nodeId: "storytime-drift-node",
  displayName: "StoryTime Drift Guard Node",
  inputSchemaName: "storyTimeDriftInput",
  outputSchemaName: "storyTimeDriftResult",
  requiredArtifactKeys: [],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: [],
};

interface DriftResult {
  runId: string;
  episodeId: string | null;
  /**
   * False exactly when skipped is set, so an empty warnings list means "no drift" only when this
   * is true.
   */
  checked: boolean;
  skipped?: "no_episodeId" | "no_world_events";
  /**
   * Both bounds are absent when the scenes give no window, even though the check ran.
   */
  windowMin?: number;
  windowMax?: number;
  warnings: StoryTimeDriftWarning[];
  summary: string;
}

/** Tells the author where the chapter's facts lie outside the time of its planned scenes. */
export function createStoryTimeDriftNode(): ChainNode {
  return { contract: CONTRACT, run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: findDrift(run) }) };
}

function findDrift({ runId, projectPath, artifacts }: RunSnapshot): DriftResult {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  if (episodeId === undefined) {
    logger.warn({ projectPath }, "storytime-drift-node: episodeId missing → skip drift guard (no episode association)");
    const summary = "skip: no episodeId";
    return { runId, episodeId: null, checked: false, skipped: "no_episodeId", warnings: [], summary };
  }
  const slices = extractSliceStoryTimes(artifacts["world_state.events"]);
  // An empty list is truthy and goes on to the check; only an artifact without a list of writes is
  // skipped.
  if (!slices) {
    logger.warn(
      { episodeId },
      "storytime-drift-node: world_state.events artifact missing/malformed → skip drift guard (chain continues)",
    );
    const summary = "skip: no world_state.events";
    return { runId, episodeId, checked: false, skipped: "no_world_events", warnings: [], summary };
  }

  const sceneGraph = readSceneGraph(artifacts.scene_graph);
  // Used for the reported bounds only; the detection below is given the graph itself.
  const window = computeChapterSceneWindow(sceneGraph, episodeId);
  const warnings = detectStoryTimeDrift(sceneGraph, episodeId, slices);
  if (warnings.length > 0) {
    // For example, slice ep1:2 at time 2 is logged as "ep1:2@2{win" when it lies before the window
    // and "ep1:2@2}win" when after.
    const drift = warnings
      .map(({ sliceId, storyTime, direction }) => `${sliceId}@${storyTime}${direction === "before" ? "{" : "}"}win`)
      .join(" | ");
    logger.warn(
      { episodeId, count: warnings.length, drift },
      "storytime-drift-node: 提取 storyTime 漂移（slices 落在本章场 storyTime 窗外——进校验议题，人核对）",
    );
  }
  return {
    runId,
    episodeId,
    checked: true,
    ...(window && { windowMin: window.min, windowMax: window.max }),
    warnings,
    summary:
      warnings.length > 0
        ? `drift: ${warnings.length} slice(s) outside chapter scene storyTime window`
        : "ok: all slices within chapter scene storyTime window",
  };
}

/** As the model dated them. Undefined when the artifact lists no writes at all, which is not the same as none. */
export function extractSliceStoryTimes(worldEvents: unknown): { sliceId: string; storyTime: number }[] | undefined {
  const writes = recordOf(worldEvents)?.writes;
  if (!Array.isArray(writes)) return undefined;
  // The default stands in only when saidTimes is undefined. A slice with saidTimes [3, 5] gives
  // two entries under the same sliceId, while one without them gives its own storyTime.
  return recordsIn(writes).flatMap(({ sliceId, storyTime, saidTimes = [storyTime] }) =>
    isFilledText(sliceId)
      ? listOf(saidTimes)
          .filter(isInteger)
          .map((said) => ({ sliceId, storyTime: said }))
      : [],
  );
}

/**
 * Does not convert, so "3" and 4.5 are both dropped.
 */
const isInteger = (value: unknown): value is number => Number.isInteger(value);
