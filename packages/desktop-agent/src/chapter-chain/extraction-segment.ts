import { type WorldPatchAxis, worldPatchAxisSchema } from "@tessary/shared-contracts";
import type {
  ChainNode,
  ChainNodeDef,
  ChapterChain,
  ExtractionSegmentSetting,
  WriteWorldEvents,
} from "../contracts/chapter-chain";
import type { JsonCallDependencies } from "./ask-for-json";
import { streamOfNode } from "./stream-of-node";

/**
 * What reads a chapter back into the story's ledgers. It is handed in: its nodes are built with the tools of this folder.
 */
export interface ChapterExtraction extends Pick<ChapterChain, "backfillWorldState"> {
  createWorldExtractorNode(axis: WorldPatchAxis, llm: JsonCallDependencies): ChainNode;
  createWorldMergeNode(dependencies: { writeWorldEvents: WriteWorldEvents }): ChainNode;
  createEmotionVerifyNode(): ChainNode;
  createPromiseEmergenceNode(llm: JsonCallDependencies): ChainNode;
  createArcEmergenceNode(llm: JsonCallDependencies): ChainNode;
  createChapterSummaryNode(): ChainNode;
  createStoryTimeDriftNode(): ChainNode;
  createMentionLedgerNode(): ChainNode;
  createStorySyncNode(dependencies: { llm: JsonCallDependencies; projectPath: string }): ChainNode;
  createFeedbackLedgerNode(): ChainNode;
}

/** Runs once on the final text. Each node reads what those before it have written. */
export function buildExtractionSegment(
  extraction: ChapterExtraction,
  { llmDeps, writeWorldEvents, projectPath, onNodeDelta }: ExtractionSegmentSetting,
): ChainNodeDef[] {
  const modelOf = (nodeId: string): JsonCallDependencies => ({
    ...llmDeps,
    onDelta: streamOfNode(nodeId, onNodeDelta),
  });
  const nodes = [
    ...worldPatchAxisSchema.options.map((axis) =>
      extraction.createWorldExtractorNode(axis, modelOf(`world-extractor-${axis}`)),
    ),
    extraction.createWorldMergeNode({ writeWorldEvents }),
    extraction.createEmotionVerifyNode(),
    extraction.createPromiseEmergenceNode(modelOf("promise-emergence-node")),
    extraction.createArcEmergenceNode(modelOf("arc-emergence-node")),
    extraction.createStorySyncNode({ llm: modelOf("story-sync-agent"), projectPath }),
    // A chapter with a summary counts as read, so all that reads it with a model comes before.
    extraction.createChapterSummaryNode(),
    extraction.createStoryTimeDriftNode(),
    extraction.createMentionLedgerNode(),
    extraction.createFeedbackLedgerNode(),
  ];
  return nodes.map((node) => ({ id: node.contract.nodeId, node }));
}
