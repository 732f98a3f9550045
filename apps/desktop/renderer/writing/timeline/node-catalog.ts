/*
 * Maps each node id of a chapter run to the icon, the amount of detail and the segment that its
 * row in the timeline uses. The table is typed over ChainNodeId, but lookups go through a map that
 * takes plain strings, so an id outside the table gives undefined and the callers choose their own
 * fallback. The rest builds translation keys for segments and thinking phases.
 */
import type { ChainNodeId } from "@tessary/shared-contracts";
import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";

/** In running order. */
export const CHAIN_NODE_SEGMENTS = ["plan", "loop", "extract"] as const;
export type ChainSegment = (typeof CHAIN_NODE_SEGMENTS)[number];

/**
 * How much of a node's work its row shows. "quick": one line. "analysis": what it thought and found. "writer": also what
 * it looked up, and the prose as it is written.
 */
export type NodeTier = "quick" | "analysis" | "writer";

interface ChainNodeCatalogEntry {
  icon: IconName;
  tier: NodeTier;
  segment: ChainSegment;
}

const row = (icon: IconName, tier: NodeTier, segment: ChainSegment): ChainNodeCatalogEntry => ({ icon, tier, segment });

/**
 * The Record type makes the compiler ask for a row for each ChainNodeId and refuse other keys. The
 * segment decides which block of the feed takes a node's entries, and the tier which parts its row
 * can open.
 */
const CHAIN_NODE_CATALOG: Readonly<Record<ChainNodeId, ChainNodeCatalogEntry>> = {
  "brief-compiler-node": row("checklist", "quick", "plan"),
  "brief-reviewer-node": row("rate_review", "analysis", "plan"),
  "revision-optimizer-node": row("tune", "analysis", "loop"),
  "draft-writer-agent": row("edit_note", "writer", "loop"),
  "revision-guard-agent": row("shield", "analysis", "loop"),
  "lint-node": row("mop", "quick", "loop"),
  "multi-review-agent": row("fact_check", "analysis", "loop"),
  "completeness-verify-node": row("rule", "analysis", "loop"),
  "route-agent": row("alt_route", "analysis", "loop"),
  "world-extractor-physical": row("travel_explore", "analysis", "extract"),
  "world-extractor-cognitive": row("travel_explore", "analysis", "extract"),
  "world-extractor-emotional": row("travel_explore", "analysis", "extract"),
  "world-extractor-relational": row("travel_explore", "analysis", "extract"),
  "world-extractor-factional": row("travel_explore", "analysis", "extract"),
  "world-merge-node": row("merge", "quick", "extract"),
  "emotion-verify-node": row("mood", "quick", "extract"),
  "promise-emergence-node": row("auto_awesome", "analysis", "extract"),
  "arc-emergence-node": row("show_chart", "analysis", "extract"),
  "story-sync-agent": row("sync", "analysis", "extract"),
  "chapter-summary-node": row("subject", "quick", "extract"),
  "storytime-drift-node": row("schedule", "quick", "extract"),
  "mention-ledger-node": row("group", "quick", "extract"),
  "feedback-ledger-node": row("history_edu", "quick", "extract"),
};
/**
 * A map finds only the keys put into it: "constructor" gives undefined here, while indexing the
 * object would find an inherited member.
 */
const entries = new Map<string, ChainNodeCatalogEntry>(Object.entries(CHAIN_NODE_CATALOG));

/** Nothing for a node of another version. */
export const nodeCatalogEntry = (nodeId: string): ChainNodeCatalogEntry | undefined => entries.get(nodeId);

export const segmentInfoKey = (segment: ChainSegment): string => `chain.segment.${segment}Info`;

/**
 * Typed wider than its values so that includes accepts a phase that is null or undefined. Those,
 * like a phase not listed, read the key chain.phase.other.
 */
const KNOWN_PHASES: readonly (string | null | undefined)[] = ["research", "writing", "declaration"];

export const phaseLabel = (phase: string | null | undefined, t: Lookup): string =>
  t(`chain.phase.${KNOWN_PHASES.includes(phase) ? phase : "other"}`);
