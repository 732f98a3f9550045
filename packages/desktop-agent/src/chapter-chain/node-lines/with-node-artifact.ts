/*
 * Wraps a chain node so that each finished run also sends one summary of its result to the window.
 * A result goes through the node's projector, an error through failureLine, and both leave by way
 * of emitSafely. The engine can send a further summary for a node through
 * emitChainNodeArtifactFor. Errors from projectors and from emit end in the debug log, so the
 * node's caller does not see them.
 */
import { type ChainNodeArtifact, errorMessage, isAbortError, isFilledText, recordOf } from "@tessary/shared-contracts";
import { findArchivedDraft } from "../../chapter-candidates/draft-archive";
import type { ChainNode, ChainNodeDef, NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { DRAFT_KEY } from "../artifact-keys";
import { errorChainNodeArtifactLine, isErrorArtifactShape, MISSING_SUMMARY } from "./line-parts";
import { CHAIN_NODE_ARTIFACT_SPECS, type NodeArtifactSpec } from "./node-artifact-specs";

type EmitArtifact = (artifact: ChainNodeArtifact) => void;

/** The node, telling of each of its results. Whatever goes wrong in the telling, its run is the same. */
export function withNodeArtifact(definition: ChainNodeDef, emit: EmitArtifact | undefined): ChainNodeDef {
  const { id, node } = definition;
  const spec = CHAIN_NODE_ARTIFACT_SPECS.get(id);
  // With nobody listening, or for an id without a spec, the definition itself is returned and the
  // node runs unwrapped.
  if (!emit || !spec) return definition;
  const tell = (summary: ChainNodeArtifact["summary"]) =>
    emitSafely({ nodeId: id, role: spec.role, summary }, emit, "emit failed (observability dropped)");

  const run: ChainNode["run"] = async (input) => {
    let result: NodeResult;
    try {
      // Called on the node, not as a detached function, so a method that uses this still works.
      result = await node.run(input);
    } catch (thrown) {
      // An abort is a stop and no failure, so it is rethrown without a line.
      if (!isAbortError(thrown)) tell(failureLine({ message: errorMessage(thrown) }, input.run));
      throw thrown;
    }
    // A node can also report failure by returning an artifact with error: true, which its
    // projector would misread.
    tell(
      isErrorArtifactShape(result.artifact)
        ? failureLine(result.artifact, input.run)
        : project(spec, id, input.run, result, "projector degraded → （快照缺失）行"),
    );
    return result;
  };
  // Copies both levels, so the definition passed in keeps its own run.
  return { ...definition, node: { ...node, run } };
}

/** The run ends here: its last line also says where the text is that the author has paid for. */
function failureLine(artifact: unknown, { projectPath, artifacts }: RunSnapshot): ChainNodeArtifact["summary"] {
  const { episodeId } = recordOf(artifacts.chapter_brief_input) ?? {};
  const { text } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  const keptReply = recordOf(artifact)?.keptReply;
  // A kept reply comes first, and the draft is then not looked up. A thrown error arrives here
  // with a message alone, so it goes on to the draft.
  if (isFilledText(keptReply)) {
    return errorChainNodeArtifactLine(artifact, { key: "replyKept", values: { file: keptReply } });
  }
  // The archive is asked only when episode and text are both filled; otherwise file is false and
  // the line ends with the reason.
  const file = isFilledText(episodeId) && isFilledText(text) && findArchivedDraft(projectPath, episodeId, text);
  return errorChainNodeArtifactLine(artifact, file ? { key: "draftKept", values: { file } } : undefined);
}

/** Tells of a node once more, after the engine has overruled its verdict. */
export function emitChainNodeArtifactFor(
  nodeId: string,
  run: RunSnapshot,
  result: NodeResult,
  emit: EmitArtifact | undefined,
): void {
  const spec = CHAIN_NODE_ARTIFACT_SPECS.get(nodeId);
  if (!emit || !spec) return;
  const summary = project(spec, nodeId, run, result, "overwrite re-emit projector degraded → （快照缺失）行");
  emitSafely({ nodeId, role: spec.role, summary }, emit, "overwrite re-emit failed (observability dropped)");
}

/**
 * Runs the projector and answers with the missing line if it throws, so an event still goes out.
 */
function project(spec: NodeArtifactSpec, nodeId: string, run: RunSnapshot, result: NodeResult, warning: string) {
  try {
    return spec.project(run, result);
  } catch (error) {
    logger.debug({ nodeId, err: errorMessage(error) }, `chain-node-artifact: ${warning}`);
    return MISSING_SUMMARY;
  }
}

function emitSafely(artifact: ChainNodeArtifact, emit: EmitArtifact, warning: string): void {
  try {
    emit(artifact);
  } catch (error) {
    logger.debug({ nodeId: artifact.nodeId, err: errorMessage(error) }, `chain-node-artifact: ${warning}`);
  }
}
