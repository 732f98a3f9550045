/*
 * Wires the nodes of the chapter chain to their models, their streams and their checkpoints. For
 * each node that calls a model, a task slot is resolved to an assignment, whose call options are
 * joined with a callback that streams under the node's id. The brief, draft, checking and routing
 * nodes come first, and the extraction's nodes are appended if one is given. At the end every
 * definition is wrapped so that its artifact is reported. The writer is put together separately,
 * because it also carries a research verifier with a model and a conversation of its own.
 */
import { gzipSync } from "node:zlib";
import type { ModelFallback, TaskModelSlot } from "@tessary/shared-contracts";
import { createWorldSliceWriter } from "../chapter-runs/world-slice-writer";
import type {
  ChainModelDependencies,
  ChainNode,
  ChainNodeDef,
  ChapterChainSetting,
  CheckpointStage,
} from "../contracts/chapter-chain";
import { readContextPolicy } from "../model-calls/context-policy";
import { assignmentCallOptions, assignmentContextWindowTokens } from "../model-calls/task-slots";
import type { JsonCallDependencies } from "./ask-for-json";
import { createBriefCompilerNode } from "./brief/compile-brief";
import { createBriefReviewerNode } from "./brief-review";
import { createCompletenessVerifyNode } from "./completeness-check";
import { buildExtractionSegment, type ChapterExtraction } from "./extraction-segment";
import { createLintNode } from "./lint-node";
import { withNodeArtifact } from "./node-lines/with-node-artifact";
import { createReaderAuditNode } from "./reader-audit";
import { createRevisionGuardNode } from "./revision-guard";
import { createRevisionOptimizerNode } from "./revision-optimizer";
import { createRouteNode } from "./route";
import { streamOfNode } from "./stream-of-node";
import { createResearchVerifier } from "./verifier/research-verifier";
import { tagChinese } from "./word-tagger";
import { createWriterNode } from "./writer/writer-node";

const WRITER = "draft-writer-agent";

/** The nodes of one call of the chain, in running order. Without an extraction the chain ends with the accepted text. */
export function assembleNodes(setting: ChapterChainSetting, extraction?: ChapterExtraction): ChainNodeDef[] {
  const { session, onNodeDelta, onNodeArtifact } = setting;
  const { projectPath } = session;
  // The node id decides under which name the answer streams, the slot which model answers. They
  // vary separately: the reader audit and the completeness check share the slot "multi-review" but
  // stream as different nodes.
  const modelOf = (nodeId: string, slot: TaskModelSlot): JsonCallDependencies => ({
    ...llmDepsFor(setting, slot),
    onDelta: streamOfNode(nodeId, onNodeDelta),
  });
  const audit = { ...modelOf("multi-review-agent", "multi-review"), tagChinese, compress };

  // The array order is the running order. The stage "brief" sits on the reviewer, not on the
  // compiler, so that checkpoint belongs to a brief that has been through its review. Nodes placed
  // without a stage have none.
  const nodes = [
    place(createBriefCompilerNode()),
    place(createBriefReviewerNode(modelOf("brief-reviewer-node", "plan-review")), "brief"),

    place(createRevisionOptimizerNode(modelOf("revision-optimizer-node", "review-judge"))),
    place(createChapterWriter(setting), "draft"),
    place(createRevisionGuardNode(modelOf("revision-guard-agent", "revision-guard")), "revision-guard"),
    place(createLintNode()),
    place(createReaderAuditNode(audit)),
    place(createCompletenessVerifyNode(modelOf("completeness-verify-node", "multi-review"))),
    place(createRouteNode(modelOf("route-agent", "route-judge")), "final"),
  ];
  if (extraction) {
    // No `onDelta` here, unlike in `modelOf`: one set of dependencies serves several extraction
    // nodes, so the segment gets `onNodeDelta` itself.
    const llmDeps = llmDepsFor(setting, "extraction");
    // The signal comes from a controller that nobody keeps, so it can never fire. Passing
    // `setting.signal` instead would let a cancelled run stop in the middle of a slice.
    const writeWorldEvents = createWorldSliceWriter({
      projectPath,
      sessionId: session.id,
      // A slice that has been begun is written to its end.
      abort: new AbortController().signal,
    });
    nodes.push(...buildExtractionSegment(extraction, { llmDeps, writeWorldEvents, projectPath, onNodeDelta }));
  }
  // Wrapping comes last so that the extraction's nodes are covered too.
  return nodes.map((definition) => withNodeArtifact(definition, onNodeArtifact));
}

function place(node: ChainNode, checkpointStage?: CheckpointStage): ChainNodeDef {
  return { id: node.contract.nodeId, node, checkpointStage };
}

function llmDepsFor(
  { generate, resolveSlot, signal }: ChapterChainSetting,
  taskType: TaskModelSlot,
): ChainModelDependencies {
  // Without a resolver, or for a slot it knows nothing of, the assignment is undefined and is
  // still passed on to both helpers.
  const assignment = resolveSlot?.(taskType);
  const contextWindowTokens = assignmentContextWindowTokens(assignment);
  // The window and the task type stand behind the spread, so they win over fields of the same name
  // in the call options.
  return { generate, ...assignmentCallOptions(assignment), contextWindowTokens, taskType, signal };
}

/**
 * Gives the size in bytes after compression, not the compressed data. Repetitive text shrinks more
 * than varied text of the same length.
 */
function compress(text: string): number {
  return gzipSync(text, { level: 9 }).byteLength;
}

/**
 * The writer, and whoever checks its research. Both report as the writer, but hold conversations of their own, which
 * some providers keep by their key.
 */
function createChapterWriter(setting: ChapterChainSetting): ChainNode {
  const { generate, resolveSlot, session, signal, onNodeDelta, onModelFallback, onChainToolCall: onToolCall } = setting;
  const writing = resolveSlot?.("writer-draft");
  // The check of the research falls back to the writer's own assignment if its slot is empty.
  // Model, thinking, fallbacks and window are all taken from this one choice, so they cannot come
  // from different assignments.
  const checking = resolveSlot?.("writer-selfcheck") ?? writing;
  const checkingModel = assignmentCallOptions(checking);
  const checkingWindow = assignmentContextWindowTokens(checking);
  // Read once for each assembly, so the writer and the verifier work with the same limit.
  const redlinePercent = readContextPolicy()?.redlinePercent;
  const onDelta = streamOfNode(WRITER, onNodeDelta);
  // What the writer and its verifier have in common. The notice of a fallback is spread first, so
  // the writer's id and role replace whatever it named. Without a listener the field stays
  // undefined instead of becoming a wrapper that calls nothing.
  const shared = {
    signal,
    redlinePercent,
    onToolCall,
    onModelFallback:
      onModelFallback && ((notice: ModelFallback) => onModelFallback({ ...notice, nodeId: WRITER, role: WRITER })),
  };

  // With a session id "child" the two conversations are kept under "chain:child:writer" and
  // "chain:child:verify". The verifier keeps the task type "writer-selfcheck" even when it borrows
  // the writer's model. Its pieces go through the writer's stream, marked with the phase
  // "research" so that they can be told from prose.
  return createWriterNode({
    ...llmDepsFor(setting, "writer-draft"),
    ...shared,
    contextWindowTokens: assignmentContextWindowTokens(writing),
    selfcheckModelRef: checkingModel.modelRef,
    selfcheckThinking: checkingModel.thinking,
    // Without any of its own the research would borrow those of the writer.
    selfcheckFallbacks: checkingModel.fallbacks ?? [],
    selfcheckContextWindowTokens: checkingWindow,
    sessionKey: `chain:${session.id}:writer`,
    onNodeDelta: onDelta,
    verifier: createResearchVerifier({
      generate,
      ...checkingModel,
      ...shared,
      taskType: "writer-selfcheck",
      contextWindowTokens: checkingWindow,
      sessionKey: `chain:${session.id}:verify`,
      onDelta: onDelta && ((piece) => onDelta({ phase: "research", ...piece })),
      projectPath: session.projectPath,
    }),
  });
}
