/*
 * Binds each chain node's id to the role it streams under and to the projector that sums up its
 * artifact. The table is written as a record so that its keys are checked, then exposed as a map
 * for lookups by plain strings. with-node-artifact.ts takes both halves of an entry from that map:
 * the projector makes the summary and the role goes out beside it.
 */
import type { ChainNodeId } from "@tessary/shared-contracts";
import {
  briefCompilerProjector,
  briefReviewerProjector,
  completenessProjector,
  draftWriterProjector,
  lintProjector,
  multiReviewProjector,
  revisionGuardProjector,
  revisionOptimizerProjector,
  routeProjector,
} from "./chain-node-lines";
import {
  arcEmergenceProjector,
  chapterSummaryProjector,
  emotionVerifyProjector,
  feedbackLedgerProjector,
  mentionLedgerProjector,
  promiseEmergenceProjector,
  storySyncProjector,
  storytimeDriftProjector,
  worldExtractorProjector,
  worldMergeProjector,
} from "./extraction-lines";
import type { Projector } from "./line-parts";

/**
 * What telling of a node needs. The role may differ from the node's id: "world-extractor-physical"
 * streams as "event-extractor-physical".
 */
export interface NodeArtifactSpec {
  /** Under which the node streams; of most nodes that ask a model it is the name of their prompt file. */
  role: string;
  /**
   * Gets the run and the node's result. It may throw on odd data; its callers in
   * with-node-artifact.ts catch that.
   */
  project: Projector;
}

/**
 * Keyed by ChainNodeId, so a new id without an entry does not compile, nor does an entry for an
 * unknown id. The world extractors share one factory and differ by axis alone.
 */
const specs: Readonly<Record<ChainNodeId, NodeArtifactSpec>> = {
  "brief-compiler-node": { role: "brief-compiler-node", project: briefCompilerProjector },
  "brief-reviewer-node": { role: "brief-reviewer-agent", project: briefReviewerProjector },
  "revision-optimizer-node": { role: "revision-optimizer-agent", project: revisionOptimizerProjector },
  "draft-writer-agent": { role: "draft-writer-agent", project: draftWriterProjector },
  "revision-guard-agent": { role: "revision-guard-agent", project: revisionGuardProjector },
  "lint-node": { role: "lint-node", project: lintProjector },
  "multi-review-agent": { role: "multi-review-agent", project: multiReviewProjector },
  "completeness-verify-node": { role: "completeness-verify-agent", project: completenessProjector },
  "route-agent": { role: "route-agent", project: routeProjector },
  "world-extractor-physical": { role: "event-extractor-physical", project: worldExtractorProjector("physical") },
  "world-extractor-cognitive": { role: "event-extractor-cognitive", project: worldExtractorProjector("cognitive") },
  "world-extractor-emotional": { role: "event-extractor-emotional", project: worldExtractorProjector("emotional") },
  "world-extractor-relational": { role: "event-extractor-relational", project: worldExtractorProjector("relational") },
  "world-extractor-factional": { role: "event-extractor-factional", project: worldExtractorProjector("factional") },
  "world-merge-node": { role: "world-merge-node", project: worldMergeProjector },
  "emotion-verify-node": { role: "emotion-verify-node", project: emotionVerifyProjector },
  "promise-emergence-node": { role: "promise-emergence-agent", project: promiseEmergenceProjector },
  "arc-emergence-node": { role: "arc-emergence-agent", project: arcEmergenceProjector },
  "story-sync-agent": { role: "story-sync-agent", project: storySyncProjector },
  "chapter-summary-node": { role: "chapter-summary-node", project: chapterSummaryProjector },
  "storytime-drift-node": { role: "storytime-drift-node", project: storytimeDriftProjector },
  "mention-ledger-node": { role: "mention-ledger-node", project: mentionLedgerProjector },
  "feedback-ledger-node": { role: "feedback-ledger-node", project: feedbackLedgerProjector },
};
/**
 * A map answers undefined for an id it lacks, including names such as "constructor" that a plain
 * object would inherit.
 */
export const CHAIN_NODE_ARTIFACT_SPECS: ReadonlyMap<string, NodeArtifactSpec> = new Map(Object.entries(specs));

/**
 * An id without an entry serves as its own role, so the caller gets a usable name for any string.
 */
export function chainNodeArtifactRoleOf(nodeId: string): string {
  return CHAIN_NODE_ARTIFACT_SPECS.get(nodeId)?.role ?? nodeId;
}
