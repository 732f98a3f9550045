/*
 * Goes through the fixed list of review artifacts and sends those that the run holds to the tool
 * `feedback_ledger_write`, one call after another. Keys that the tool confirms are collected in
 * `written`. A failed key is passed over and the next one tried, but a missing episode or an
 * unregistered tool ends the work.
 */
import { FEEDBACK_LEDGER_ARTIFACT_KEYS, isRecord } from "@tessary/shared-contracts";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";

const STATE_KEY = "feedback_ledger";
const TOOL = "feedback_ledger_write";

const CONTRACT: NodeContract = {
  nodeId: "feedback-ledger-node",
  displayName: "Feedback Ledger Node",
  inputSchemaName: "feedbackLedgerInput",
  outputSchemaName: "feedbackLedgerOutput",
  requiredArtifactKeys: [],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["persist_artifact"],
};

interface FeedbackLedgerResult {
  runId: string;
  /**
   * Null only when the brief names no episode, in which case nothing was sent.
   */
  episodeId: string | null;
  /** The reviews that were kept, by their keys. */
  written: string[];
  summary: string;
}

/** Keeps what the run's reviewers found at last, so that the next chapter begins with it. */
export function createFeedbackLedgerNode(): ChainNode {
  return { contract: CONTRACT, run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await keepReviews(run) }) };
}

async function keepReviews({ runId, projectPath, artifacts }: RunSnapshot): Promise<FeedbackLedgerResult> {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  if (episodeId === undefined) {
    logger.warn(
      { projectPath },
      "feedback-ledger-node: episodeId missing → skip all writes (ledger requires episode association)",
    );
    return { runId, episodeId: null, written: [], summary: "skip: no episodeId" };
  }

  const written: string[] = [];
  const warning = "feedback-ledger-node: feedback_ledger_write failed → skip this key (chain continues)";
  for (const artifactKey of FEEDBACK_LEDGER_ARTIFACT_KEYS) {
    const payload = artifacts[artifactKey];
    // A reviewer that did not run has left no record under its key. That is no failure, so it is
    // passed over without a warning.
    if (!isRecord(payload)) continue;
    const details = { episodeId, artifactKey };
    const parameters = { ...details, payload };
    const { missing, error, metadata } = await callTool(TOOL, parameters, { projectPath, warning, details });
    // The same tool serves the remaining keys, so trying them would just repeat the warning. The
    // keys written so far are still returned.
    if (missing) {
      logger.warn(
        { episodeId },
        "feedback-ledger-node: feedback_ledger_write tool not registered → skip writes (chain continues)",
      );
      return { runId, episodeId, written, summary: "skip: tool not registered" };
    }
    // Only a confirmed write counts. A call that failed with an error had its warning text handed
    // to `callTool`; a refusal without an error is logged here, with the tool's reason.
    if (metadata?.ok === true) written.push(artifactKey);
    else if (error === undefined) logger.warn({ ...details, err: metadata?.reason }, warning);
  }
  // The second number is the length of the whole list, including keys for which the run had no
  // review. A low share therefore need not mean that writes failed.
  const summary = `${written.length}/${FEEDBACK_LEDGER_ARTIFACT_KEYS.length} artifacts persisted to feedback ledger`;
  return { runId, episodeId, written, summary };
}
