import {
  CHAIN_RUN_SENTINEL_NODE_ID,
  type ChainNodeArtifact,
  type ChainPauseKind,
  type PlannedChapter,
  type StreamEventData,
} from "@tessary/shared-contracts";
import type { ChainNodeCallbacks, ChapterChain, RunChainOptions, RunSnapshot } from "../contracts/chapter-chain";
import type { EmitChainEvent } from "../contracts/tool";

/** By parent session and node. The window gathers the pieces of a node's answer by node and number. */
const chainNodeSeqCounters = new Map<string, Map<string, number>>();

export function nextChainNodeSeq(parentSessionId: string, nodeId: string): number {
  const seq = peekChainNodeSeq(parentSessionId, nodeId) + 1;
  const counters = chainNodeSeqCounters.get(parentSessionId) ?? new Map<string, number>();
  chainNodeSeqCounters.set(parentSessionId, counters.set(nodeId, seq));
  return seq;
}

/** -1 for a node that never streamed. */
export function peekChainNodeSeq(parentSessionId: string, nodeId: string): number {
  return chainNodeSeqCounters.get(parentSessionId)?.get(nodeId) ?? -1;
}

/** Tells the window what happens in one call of the chain. */
export interface ChainReporter {
  nodeCallbacks: Required<ChainNodeCallbacks>;
  engineCallbacks: Required<Pick<RunChainOptions, "onNodeDone" | "onNodeBlocked" | "onVerdictOverwritten">>;
  runEnded(status: RunSnapshot["status"], pauseKind?: ChainPauseKind): void;
}

export function createChainReporter(
  chain: ChapterChain,
  parentSessionId: string,
  emit: EmitChainEvent,
  chapter?: PlannedChapter,
): ChainReporter {
  /** One number a node for the whole call, however often a loop runs the node again. */
  const seqOfCall = new Map<string, number>();

  function seqOf(nodeId: string): number {
    const seq = seqOfCall.get(nodeId) ?? nextChainNodeSeq(parentSessionId, nodeId);
    seqOfCall.set(nodeId, seq);
    return seq;
  }
  function nodeDone(data: StreamEventData["chain-node-done"]): void {
    emit({ type: "chain-node-done", data: { ...data, ...(chapter && { chapter }) } });
  }
  function nodeArtifact(artifact: ChainNodeArtifact): void {
    const seq = peekChainNodeSeq(parentSessionId, artifact.nodeId);
    emit({ type: "chain-node-artifact", data: { ...artifact, seq } });
  }

  return {
    nodeCallbacks: {
      onNodeDelta: (piece) => emit({ type: "chain-delta", data: { ...piece, seq: seqOf(piece.nodeId) } }),
      onModelFallback: (data) => emit({ type: "model-fallback", data }),
      onNodeArtifact: nodeArtifact,
      onChainToolCall: (data) => emit({ type: "chain-tool", data }),
    },
    engineCallbacks: {
      onNodeDone: (nodeId, status) => nodeDone({ nodeId, status }),
      onNodeBlocked: (nodeId, message) =>
        nodeArtifact({
          nodeId,
          role: chain.chainNodeArtifactRoleOf(nodeId),
          summary: chain.blockedChainNodeArtifactLine(message),
        }),
      onVerdictOverwritten(nodeId, run, result) {
        chain.emitChainNodeArtifactFor(nodeId, run, result, nodeArtifact);
        // The node has long been done, and the window takes its new result for the beginning of more work.
        nodeDone({ nodeId, status: "done" });
      },
    },
    runEnded: (status, pauseKind) =>
      nodeDone({ nodeId: CHAIN_RUN_SENTINEL_NODE_ID, status, ...(pauseKind && { pauseKind }) }),
  };
}
