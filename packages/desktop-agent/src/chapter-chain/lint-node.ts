/*
 * Scans the draft with the shared lint engine and stores a report of the hits meant for reviewing
 * models. An absent text, an absent engine and a throw all lead to the same empty report, marked
 * as degraded, so the node yields a normal result and the chain goes on.
 */
import { errorMessage, type LintChapterReport, recordOf } from "@tessary/shared-contracts";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { getLintEngine } from "../prose-lint/lint-engine";
import { LINT_UPSTREAM } from "../prose-lint/upstream";
import { logger } from "../runs/logger";
import { DRAFT_KEY, resolveEpisodeId } from "./artifact-keys";

export const LINT_REPORT_KEY = "lint_report";

/**
 * The engine of the chain blocks the run when the draft's key is absent; a draft that is there but
 * unusable gets as far as scanDraft.
 */
export const LINT_NODE_CONTRACT = {
  nodeId: "lint-node",
  displayName: "Lint Static Scan Node",
  inputSchemaName: "lintScanInput",
  outputSchemaName: "lintChapterReport",
  requiredArtifactKeys: [DRAFT_KEY],
  producedArtifactKeys: [LINT_REPORT_KEY],
  sideEffects: [],
} as const satisfies NodeContract;

const { nodeId } = LINT_NODE_CONTRACT;

export interface LintNodeDependencies {
  /** The shared engine when absent. */
  getEngine?: typeof getLintEngine;
}

/** Scans the draft for what the reviewing models are to see. A draft that cannot be scanned never holds up the chapter. */
export function createLintNode({ getEngine = getLintEngine }: LintNodeDependencies = {}): ChainNode {
  return {
    contract: LINT_NODE_CONTRACT,
    async run({ run }) {
      const chapterId = resolveChapterId(run.artifacts.chapter_brief_input);
      return { stateKey: LINT_REPORT_KEY, artifact: await scanDraft(run, chapterId, getEngine) };
    },
  };
}

async function scanDraft(
  { runId, artifacts }: RunSnapshot,
  chapterId: string,
  getEngine: typeof getLintEngine,
): Promise<LintChapterReport> {
  try {
    // A null or absent text becomes empty and ends in the degraded report; other values are turned
    // into strings.
    const text = String(recordOf(artifacts[DRAFT_KEY])?.text ?? "");
    if (text === "") {
      const problem = "draft.initial text missing/empty";
      logger.warn({ nodeId, runId }, `lint-node: ${problem} → degrade to empty lint_report (chain continues)`);
      return emptyLintChapterReport(chapterId);
    }
    // Awaited inside the try, so that a failed load degrades the report too.
    const engine = await getEngine();
    if (!engine) {
      const problem = "lint engine unavailable (rulesets load failed?)";
      logger.warn({ nodeId, runId }, `lint-node: ${problem} → degrade to empty lint_report (chain continues)`);
      return emptyLintChapterReport(chapterId);
    }
    // All rules are scanned first and the hits for humans dropped afterwards. The summary counts
    // what is left: with one hit of each kind, the total is 1.
    return engine.filterByReview(engine.scanText(text, { chapterId }), "agent");
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ nodeId, runId, err }, "lint-node: scan threw → degrade to empty lint_report (chain continues)");
    return emptyLintChapterReport(chapterId);
  }
}

/** Reports of a run bear the id of its episode. */
export function resolveChapterId(chapterBriefInput: unknown): string {
  // Without an episode id the report still needs some chapter id, and gets this fixed one.
  return resolveEpisodeId(chapterBriefInput) ?? "chain";
}

/** Nothing was scanned: the empty lists do not mean clean prose. */
export function emptyLintChapterReport(chapterId: string): LintChapterReport {
  // The degraded mark is what sets this report apart from that of a scanned text without hits,
  // whose counts are 0 as well.
  return {
    chapterId,
    issues: [],
    densityIssues: [],
    summary: { total: 0, high: 0, medium: 0, low: 0, visibleChars: 0 },
    upstream: LINT_UPSTREAM,
    degraded: true,
  };
}
