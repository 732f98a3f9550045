/*
 * Asks the tool `materialize_chapter_summary` to build the summary of the run's chapter and turns
 * its answer into an artifact. Before that it looks for an episode and for faults in the reading
 * of the chapter, and either can end the work early. The tool's failures come back as `ok: false`
 * with a reason and are not thrown, so the chain can go on. Nothing is kept between runs.
 */
import { recordOf } from "@tessary/shared-contracts";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { readingFaults } from "../chapter-runs/failed-axes";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";

const STATE_KEY = "chapter_summary_result";

const CONTRACT: NodeContract = {
  nodeId: "chapter-summary-node",
  displayName: "Chapter Summary Node",
  inputSchemaName: "chapterSummaryInput",
  outputSchemaName: "chapterSummaryResult",
  requiredArtifactKeys: [],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["persist_artifact"],
};

/**
 * `ok` tells the two shapes apart. A success has its episode for certain, while a failure may have
 * null there, namely when the episode itself could not be found.
 */
type SummaryResult = { runId: string; summary: string } & (
  | {
      ok: true;
      episodeId: string;
      tokenEstimate: number;
      truncated: boolean;
      checkpointCount: number;
      degradedNote?: string;
    }
  | { ok: false; episodeId: string | null; reason: string }
);

/** Has the chapter's summary made, once the ledgers know the chapter. */
export function createChapterSummaryNode(): ChainNode {
  return { contract: CONTRACT, run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await summarise(run) }) };
}

async function summarise({ runId, projectPath, artifacts }: RunSnapshot): Promise<SummaryResult> {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input) ?? null;
  // Shared by the early exits: `reason` is the detailed cause, `summary` the short line.
  const without = (reason: string, summary: string): SummaryResult => ({
    runId,
    episodeId,
    ok: false,
    reason,
    summary,
  });
  if (episodeId === null) {
    logger.warn(
      { projectPath },
      "chapter-summary-node: episodeId missing → skip materialization (summary requires episode association)",
    );
    return without("no_episodeId", "skip: no episodeId");
  }
  // A chapter with a summary counts as read, and the author could not have it read again.
  const [fault] = readingFaults(artifacts);
  // The first fault alone becomes the reason, even if several axes failed. The answer of the call
  // below is not looked at: a marking that fails does not change the outcome.
  if (fault) {
    // The summary of a former text may still be there. The mention ledger is written anew right after this.
    await callTool(
      "degrade_episode_mentions",
      { episodeId, isSameText: true },
      { projectPath, warning: "chapter-summary-node: former summary not marked as outdated", details: { episodeId } },
    );
    return without(fault, "skip: the ledgers lack a part of the chapter");
  }

  const { missing, error, metadata } = await callTool(
    "materialize_chapter_summary",
    { episodeId },
    {
      projectPath,
      warning: "chapter-summary-node: materialize_chapter_summary failed → degraded (chain continues)",
      details: { episodeId },
    },
  );
  // Told apart from a failed call, because a tool that is not registered has neither an error nor
  // metadata to report.
  if (missing) {
    logger.warn(
      { episodeId },
      "chapter-summary-node: materialize_chapter_summary tool not registered → skip materialization (chain continues)",
    );
    return without("tool_not_registered", "skip: tool not registered");
  }
  // No log here: the warning text was already handed to `callTool` above.
  if (error !== undefined) return without(`execute_failed: ${error}`, `degraded: ${error}`);
  // Anything but a literal true counts as a refusal, also an answer without metadata, which then
  // gets the reason "unknown".
  if (metadata?.ok !== true) {
    const reason = typeof metadata?.reason === "string" ? metadata.reason : "unknown";
    logger.warn(
      { episodeId, reason },
      `chapter-summary-node: materialize returned ok=false (${reason}) → degraded (chain continues)`,
    );
    // With reason "write_failed" and error "disk full" the artifact's reason reads
    // "handler_write_failed: disk full", and its summary "degraded: write_failed".
    const details = typeof metadata?.error === "string" ? `: ${metadata.error}` : "";
    return without(`handler_${reason}${details}`, `degraded: ${reason}`);
  }

  // The metadata is untyped, so each value is checked before use: a count that is no number
  // becomes 0, `truncated` needs a literal true, and a note that is no text is left out.
  const { tokenEstimate, truncated, checkpointCount, summary } = metadata;
  const degradedNote = recordOf(summary)?.degradedNote;
  return {
    runId,
    episodeId,
    ok: true,
    tokenEstimate: numberOr0(tokenEstimate),
    truncated: truncated === true,
    checkpointCount: numberOr0(checkpointCount),
    ...(typeof degradedNote === "string" && { degradedNote }),
    summary: `materialized ${episodeId}`,
  };
}

const numberOr0 = (value: unknown) => (typeof value === "number" ? value : 0);
