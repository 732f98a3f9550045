/*
 * Builds the chain once with stub extraction nodes and once without any, and checks how the
 * extraction is wired in. A stub streams one piece if it was handed a model, and the merge stub
 * passes the dependencies it receives back to the test through a shared object. So the pieces show
 * which nodes got a model and under which role they stream, and the captured writer can be called
 * directly.
 */
import { CHAIN_NODE_ORDER, type ChainPiece } from "@tessary/shared-contracts";
import { expect, it, vi } from "vitest";
import type {
  ChainNode,
  ChainNodeDef,
  ChapterChainSetting,
  RunSnapshot,
  WriteWorldEvents,
} from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { logger } from "../runs/logger";
import type { JsonCallDependencies } from "./ask-for-json";
import { createChapterChain } from "./chapter-chain";
import type { ChapterExtraction } from "./extraction-segment";

logger.level = "silent";

const session = { id: "child", projectPath: "/novel" } as ChapterChainSetting["session"];
const generate: GenerateFunction = async () => ({ content: "", finishReason: "stop" });

/** Nodes that do nothing but call their model, or write one world slice. */
function extractionOf(nodes: { writeWorldEvents?: WriteWorldEvents } = {}): ChapterExtraction {
  // A node made without `llm` stays silent, so a node that loses its model on the way shows up as
  // a missing piece.
  const node = (nodeId: string, llm?: JsonCallDependencies) => {
    const run: ChainNode["run"] = async () => {
      llm?.onDelta?.({ messageId: "m", channel: "text", delta: "…" });
      return { stateKey: nodeId, artifact: {} };
    };
    return { contract: { nodeId }, run } as ChainNode;
  };
  return {
    createWorldExtractorNode: (axis, llm) => node(`world-extractor-${axis}`, llm),
    createWorldMergeNode(dependencies) {
      // Copies the writer into the object that the test holds. This happens while the nodes are
      // created, so the merge node need not run first.
      Object.assign(nodes, dependencies);
      return node("world-merge-node");
    },
    createEmotionVerifyNode: () => node("emotion-verify-node"),
    createPromiseEmergenceNode: (llm) => node("promise-emergence-node", llm),
    createArcEmergenceNode: (llm) => node("arc-emergence-node", llm),
    createChapterSummaryNode: () => node("chapter-summary-node"),
    createStoryTimeDriftNode: () => node("storytime-drift-node"),
    createMentionLedgerNode: () => node("mention-ledger-node"),
    createStorySyncNode: ({ llm }) => node("story-sync-agent", llm),
    createFeedbackLedgerNode: () => node("feedback-ledger-node"),
    backfillWorldState: vi.fn(),
  };
}

const idsOf = (nodes: ChainNodeDef[]) => nodes.map(({ id }) => id);

it("reads the accepted text back through the nodes that are handed in, and says so when there are none", async () => {
  const pieces: ChainPiece[] = [];
  const merge: { writeWorldEvents?: WriteWorldEvents } = {};
  const chain = createChapterChain({ extraction: extractionOf(merge) });
  const nodes = chain.createChapterChainNodes({
    generate,
    session,
    onNodeDelta: (piece) => pieces.push(piece),
    onNodeArtifact: () => undefined,
  });
  expect(idsOf(nodes)).toEqual(CHAIN_NODE_ORDER);
  // The first nine nodes, from the brief compiler to the route node, are the real ones and are not
  // run here. From index 9 on come those of the extraction.
  for (const { node } of nodes.slice(9)) await node.run({ requirement: "", run: { artifacts: {} } as RunSnapshot });
  // The role is not the node id: "world-extractor-physical" streams as "event-extractor-physical".
  // Nodes without a model, such as the merge, leave no piece between these.
  expect(pieces.map(({ role }) => role)).toEqual([
    ...["physical", "cognitive", "emotional", "relational", "factional"].map((axis) => `event-extractor-${axis}`),
    "promise-emergence-agent",
    "arc-emergence-agent",
    "story-sync-agent",
  ]);
  // The merge node is to hear of a slice that nobody has stored.
  const slice = { id: "e1:1", episodeId: "e1", storyTime: 1, title: "夜雨" };
  // If the writer had not been captured, `?.` would yield undefined, which `rejects` does not
  // accept as a promise, so the test cannot pass by accident.
  await expect(merge.writeWorldEvents?.({ slice, patches: [], subjects: [] })).rejects.toThrow("not registered");

  const without = createChapterChain();
  expect(idsOf(without.createChapterChainNodes({ generate, session })).at(-1)).toBe("route-agent");
  const segment = { llmDeps: { generate }, writeWorldEvents: async () => undefined, projectPath: "/novel" };
  // Building the segment throws at once, while the backfill below is a promise that rejects. The
  // backfill also takes the model fields at the top level instead of under `llmDeps`.
  expect(() => without.buildExtractionSegment(segment)).toThrow("not installed");
  await expect(without.backfillWorldState({ episodes: [] }, { ...segment, ...segment.llmDeps })).rejects.toThrow(
    "not installed",
  );
});
