/** The nodes of a chapter run in the order in which they run. */
export const CHAIN_NODE_ORDER: readonly string[] = [
  "brief-compiler-node",
  "brief-reviewer-node",
  "revision-optimizer-node",
  "draft-writer-agent",
  "revision-guard-agent",
  "lint-node",
  "multi-review-agent",
  "completeness-verify-node",
  "route-agent",
  "world-extractor-physical",
  "world-extractor-cognitive",
  "world-extractor-emotional",
  "world-extractor-relational",
  "world-extractor-factional",
  "world-merge-node",
  "emotion-verify-node",
  "promise-emergence-node",
  "arc-emergence-node",
  "story-sync-agent",
  "chapter-summary-node",
  "storytime-drift-node",
  "mention-ledger-node",
  "feedback-ledger-node",
];

/**
 * Cuts one ending off the id: "lint-node" gives "lint" and "story-sync-agent" gives "story-sync".
 * An id with neither ending, such as "world-extractor-physical", stays whole, and a "node" or
 * "agent" further forward is kept.
 */
export const chainNodeLabel = (nodeId: string): string => nodeId.replace(/-(node|agent)$/, "");
