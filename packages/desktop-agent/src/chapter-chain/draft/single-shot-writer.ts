import { recordOf, type SceneGraph, scenesForPrompt, scenesOfEpisode } from "@tessary/shared-contracts";
import type { ChainNode, NodeContract, RunSnapshot } from "../../contracts/chapter-chain";
import { DRAFT_KEY, resolveEpisodeId } from "../artifact-keys";
import type { JsonCallDependencies } from "../ask-for-json";
import { createLlmNode } from "../model-node";
import { parseDraftOutput } from "./draft-output";
import { formatRevisionFeedback, formatRevisionIntent } from "./revision-directive";

export const DRAFT_WRITER_CONTRACT: NodeContract = {
  nodeId: "draft-writer-agent",
  displayName: "Draft Writer Node",
  inputSchemaName: "chapterBriefSchema",
  outputSchemaName: "draftOutputSchema",
  requiredArtifactKeys: ["chapter_brief", "scene_graph", "settings_context"],
  producedArtifactKeys: [DRAFT_KEY, "research_brief", "cast_declaration"],
  sideEffects: ["call_model"],
};

/** Writes the draft in one answer, without looking anything up. */
export function createDraftWriterNode(dependencies: JsonCallDependencies, parseOutput = parseDraftOutput): ChainNode {
  const { nodeId } = DRAFT_WRITER_CONTRACT;
  return createLlmNode(
    {
      nodeId,
      role: nodeId,
      contract: DRAFT_WRITER_CONTRACT,
      buildPrompt: buildDraftWriterVars,
      parseOutput,
    },
    dependencies,
  );
}

/** Serves every message that the writer is sent, whether it researches or writes. */
export function buildDraftWriterVars({ artifacts }: RunSnapshot) {
  // The caller's project assembly has read it through its schema.
  const graph = artifacts.scene_graph as SceneGraph | undefined;
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  return {
    chapterTask: JSON.stringify(artifacts.chapter_brief ?? {}),
    storyPlan: JSON.stringify(scenesForPrompt(scenesOfEpisode(graph, episodeId), artifacts.asset_cards)),
    projectContext: String(artifacts.settings_context ?? ""),
    styleContext: String(artifacts.style_context ?? ""),
    revisionFeedback: formatRevisionFeedback(artifacts.revision_feedback),
    revisionIntent: formatRevisionIntent(artifacts.revision_intent, recordOf(artifacts[DRAFT_KEY])?.text),
  };
}
