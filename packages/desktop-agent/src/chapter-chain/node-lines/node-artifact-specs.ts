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

export interface NodeArtifactSpec {
  /** Under which the node streams; of most nodes that ask a model it is the name of their prompt file. */
  role: string;
  project: Projector;
}

/** Every node of the chapter chain, in running order. */
export const CHAIN_NODE_ARTIFACT_SPECS: ReadonlyMap<string, NodeArtifactSpec> = new Map([
  spec("brief-compiler-node", briefCompilerProjector),
  spec("brief-reviewer-node", briefReviewerProjector, "brief-reviewer-agent"),
  spec("revision-optimizer-node", revisionOptimizerProjector, "revision-optimizer-agent"),
  spec("draft-writer-agent", draftWriterProjector),
  spec("revision-guard-agent", revisionGuardProjector),
  spec("lint-node", lintProjector),
  spec("multi-review-agent", multiReviewProjector),
  spec("completeness-verify-node", completenessProjector, "completeness-verify-agent"),
  spec("route-agent", routeProjector),
  spec("world-extractor-physical", worldExtractorProjector("physical"), "event-extractor-physical"),
  spec("world-extractor-cognitive", worldExtractorProjector("cognitive"), "event-extractor-cognitive"),
  spec("world-extractor-emotional", worldExtractorProjector("emotional"), "event-extractor-emotional"),
  spec("world-extractor-relational", worldExtractorProjector("relational"), "event-extractor-relational"),
  spec("world-extractor-factional", worldExtractorProjector("factional"), "event-extractor-factional"),
  spec("world-merge-node", worldMergeProjector),
  spec("emotion-verify-node", emotionVerifyProjector),
  spec("promise-emergence-node", promiseEmergenceProjector, "promise-emergence-agent"),
  spec("arc-emergence-node", arcEmergenceProjector, "arc-emergence-agent"),
  spec("story-sync-agent", storySyncProjector),
  spec("chapter-summary-node", chapterSummaryProjector),
  spec("storytime-drift-node", storytimeDriftProjector),
  spec("mention-ledger-node", mentionLedgerProjector),
  spec("feedback-ledger-node", feedbackLedgerProjector),
]);

function spec(nodeId: string, project: Projector, role = nodeId): [string, NodeArtifactSpec] {
  return [nodeId, { role, project }];
}

export function chainNodeArtifactRoleOf(nodeId: string): string {
  return CHAIN_NODE_ARTIFACT_SPECS.get(nodeId)?.role ?? nodeId;
}
