/*
 * Builds, for one axis, the chain node that asks a model what a chapter's draft changes in the
 * world. A run first looks up the state known before the chapter, then lets an LLM node send the
 * prompt and parse the answer into an extraction. When no extraction comes back, an empty one
 * takes its place under the same artifact key, so the merge node finds the axis marked as unread.
 */
import { isFilledText, recordOf, selectScenesForEpisode, type WorldPatchAxis } from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import type { JsonCallDependencies } from "../chapter-chain/ask-for-json";
import { createLlmNode } from "../chapter-chain/model-node";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { axisExtractionKey, failedExtraction, parseAxisExtraction } from "./axis-extraction";
import { knownStateBefore } from "./known-state";

/** Reads from the final text what changes in the story's world on one axis. A model that fails costs that axis alone. */
export function createWorldExtractorNode(axis: WorldPatchAxis, dependencies: JsonCallDependencies): ChainNode {
  const nodeId = `world-extractor-${axis}`;
  const stateKey = axisExtractionKey(axis);
  const contract: NodeContract = {
    nodeId,
    displayName: `World Extractor (${axis}) Node`,
    inputSchemaName: "worldExtractorInput",
    outputSchemaName: "axisExtraction",
    requiredArtifactKeys: [DRAFT_KEY, "scene_graph"],
    producedArtifactKeys: [stateKey],
    sideEffects: ["call_model"],
  };
  return {
    contract,
    async run(input) {
      // Awaited before the node is built, because `buildPrompt` closes over the result. The LLM
      // node is therefore made anew for each run.
      const knownState = await knownStateBefore(input.run);
      const node = createLlmNode(
        {
          nodeId,
          role: `event-extractor-${axis}`,
          contract,
          buildPrompt: (run) => ({ ...buildExtractorVars(run), knownState }),
          parseOutput: (content) => ({ stateKey, artifact: parseAxisExtraction(content, axis) }),
        },
        dependencies,
      );
      const result = await node.run(input);
      // `parseOutput` answers under this key, so a result under another one holds no extraction
      // and is replaced below.
      if (result.stateKey === stateKey) return result;
      logger.warn(
        { axis, nodeId },
        "world-extractor: LLM failed after retries → graceful empty AxisExtraction (axis skipped, chapter chain continues)",
      );
      // The default of 0 applies only when the chapter has no scenes; otherwise the first scene
      // selected gives the date.
      const [storyTime = 0] = scenesOfChapter(input.run).map((scene) => scene.storyTime);
      return { stateKey, artifact: failedExtraction(storyTime) };
    },
  };
}

export function buildExtractorVars(run: Pick<RunSnapshot, "artifacts">) {
  const { artifacts } = run;
  return {
    draftText: String(recordOf(artifacts[DRAFT_KEY])?.text ?? ""),
    sceneGraph: JSON.stringify(scenesOfChapter(run)),
    episodeId: resolveEpisodeId(artifacts.chapter_brief_input) ?? "（未提供）",
    storyTime: buildStoryTimeHint(run),
  };
}

/**
 * Labels win over numbers: a single filled label hides the numeric times of all scenes. Without
 * labels, scenes at 12 and 13 give "storyTime 12, 13".
 */
function buildStoryTimeHint(run: Pick<RunSnapshot, "artifacts">): string {
  const scenes = scenesOfChapter(run);
  if (scenes.length === 0) return "（scene_graph 未提供本章场的故事时间线索）";
  const labels = scenes.map(({ storyTimeLabel }) => storyTimeLabel).filter(isFilledText);
  if (labels.length > 0) return labels.join(" / ");
  const numbers = scenes.map(({ storyTime }) => storyTime).filter(Number.isFinite);
  return numbers.length > 0 ? `storyTime ${numbers.join(", ")}` : "（scene_graph 未提供故事时间线索）";
}

function scenesOfChapter({ artifacts }: Pick<RunSnapshot, "artifacts">) {
  return selectScenesForEpisode(readSceneGraph(artifacts.scene_graph), resolveEpisodeId(artifacts.chapter_brief_input));
}
