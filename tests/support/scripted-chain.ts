/*
 * Runs a test's scripted nodes in order through the interface of a chapter chain.
 * createChapterChainNodes wraps the script into nodes, and runChain carries one RunSnapshot
 * through them, storing what a node leaves under its produces key. That snapshot is changed in
 * place and handed to nodes and checkpoints alike, so a test that keeps it sees later changes too.
 */
import type {
  ChainNodeDef,
  ChapterChain,
  ChapterChainSetting,
  CheckpointStage,
  RunSnapshot,
  WorldEventsRequest,
} from "../../packages/desktop-agent/src/contracts/chapter-chain";
import { createAbortError } from "../../packages/desktop-agent/src/runs/abort";

export interface ScriptedNode {
  id: string;
  stage?: CheckpointStage;
  /** The artifact that the node leaves, and its work. */
  produces: string;
  work?(run: RunSnapshot, setting: ChapterChainSetting): unknown;
}

/** A chapter chain that walks through a test's own nodes. It knows pauses, going on and aborts, but neither loops nor verdicts. */
export function scriptedChain(script: readonly ScriptedNode[], more: Partial<ChapterChain> = {}): ChapterChain {
  // Partial, because a test needs few members; the cast at the end hides the gaps from callers.
  // Members in more come last and replace those here.
  const chain: Partial<ChapterChain> = {
    createChapterChainNodes: (setting) =>
      script.map(({ id, stage, produces, work = () => ({}) }) => ({
        id,
        checkpointStage: stage,
        node: nodeOf(async ({ run }) => ({ stateKey: produces, artifact: await work(run, setting) })),
      })),
    async runChain(options, { sessionContext, signal }) {
      const { chain: nodes, resumedCompletedNodes = [], onCheckpoint, onNodeDone } = options;
      // Resuming starts at the first node not listed as completed. With nodes a, b, c and a, c
      // listed, this is 1, so b and c both run.
      const done = nodes.findIndex(({ id }) => !resumedCompletedNodes.includes(id));
      const ids = nodes.map(({ id }) => id);
      // Skipped nodes do not run again, so what they once left has to come in through
      // initialArtifacts.
      const run: RunSnapshot = {
        runId: crypto.randomUUID(),
        status: "running",
        currentNodeId: null,
        projectPath: sessionContext.projectPath,
        completedNodes: ids.slice(0, done),
        pendingNodes: ids.slice(done),
        artifacts: { ...options.initialArtifacts },
        errors: [],
      };
      let lastStage: CheckpointStage | undefined;
      for (const { id, node, checkpointStage: stage } of nodes.slice(done)) {
        // Looked at between nodes, so a node already at work finishes first. The last checkpoint
        // is reported again with the aborted status, without waiting for it, and the error carries
        // the snapshot.
        if (signal.aborted) {
          run.status = "aborted";
          if (lastStage) void onCheckpoint?.(lastStage, run);
          throw Object.assign(createAbortError("chain run aborted"), { snapshot: run });
        }
        run.currentNodeId = id;
        const { stateKey, artifact } = await node.run({ requirement: options.requirement, run });
        run.artifacts[stateKey] = artifact;
        run.completedNodes.push(id);
        // The loop follows the order of pendingNodes, so its head is the node that has just
        // finished.
        run.pendingNodes.shift();
        onNodeDone?.(id, "done");
        if (!stage) continue;
        lastStage = stage;
        if ((await onCheckpoint?.(stage, run))?.action === "pause") {
          run.status = "paused";
          return run;
        }
      }
      return Object.assign(run, { status: "completed", currentNodeId: null });
    },
    resolveCheckpointStage: (nodes, nodeId) => nodes.find(({ id }) => id === nodeId)?.checkpointStage,
    // Without a policy the comparison yields undefined, which means continue.
    decideCheckpointPause: (stage, _run, policy) => ({
      action: policy?.pauseStages.includes(stage) ? "pause" : "continue",
    }),
    summarizeRunSnapshot: ({ status, errors }, hint) => ({ status, errors, ...hint }),
    writeDraftCheckpointArchive: async () => undefined,
    // Counts UTF-16 units without white space, which suits Chinese text; an English word counts by
    // its letters.
    recountDraftWordCount: (text) => text.replace(/\s/g, "").length,
    ...more,
  };
  return chain as ChapterChain;
}

export function nodeOf(run: ChainNodeDef["node"]["run"]): ChainNodeDef["node"] {
  return { run } as ChainNodeDef["node"];
}

export function worldSliceOf(episodeId: string): WorldEventsRequest {
  return { slice: { id: `${episodeId}:1`, episodeId, storyTime: 1, title: "夜雨" }, patches: [], subjects: [] };
}
