import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";

export type ChainSegment = "plan" | "loop" | "extract";

/**
 * How much of a node's work its row shows. "quick": one line. "analysis": what it thought and found. "writer": also what
 * it looked up, and the prose as it is written.
 */
export type NodeTier = "quick" | "analysis" | "writer";

export interface ChainNodeCatalogEntry {
  i18nKey: string;
  icon: IconName;
  tier: NodeTier;
  segment: ChainSegment;
}

/** In running order. */
export const CHAIN_NODE_SEGMENTS: readonly { id: ChainSegment; i18nKey: string }[] = [
  { id: "plan", i18nKey: "chain.segment.plan" },
  { id: "loop", i18nKey: "chain.segment.loop" },
  { id: "extract", i18nKey: "chain.segment.extract" },
];

const row = (id: string, icon: IconName, tier: NodeTier, segment: ChainSegment) =>
  [id, { i18nKey: `chain.node.${id}`, icon, tier, segment }] as const;

export const CHAIN_NODE_CATALOG: ReadonlyMap<string, ChainNodeCatalogEntry> = new Map([
  row("brief-compiler-node", "checklist", "quick", "plan"),
  row("brief-reviewer-node", "rate_review", "analysis", "plan"),
  row("revision-optimizer-node", "tune", "analysis", "loop"),
  row("draft-writer-agent", "edit_note", "writer", "loop"),
  row("revision-guard-agent", "shield", "analysis", "loop"),
  row("lint-node", "mop", "quick", "loop"),
  row("multi-review-agent", "fact_check", "analysis", "loop"),
  row("completeness-verify-node", "rule", "analysis", "loop"),
  row("route-agent", "alt_route", "analysis", "loop"),
  row("world-extractor-physical", "travel_explore", "analysis", "extract"),
  row("world-extractor-cognitive", "travel_explore", "analysis", "extract"),
  row("world-extractor-emotional", "travel_explore", "analysis", "extract"),
  row("world-extractor-relational", "travel_explore", "analysis", "extract"),
  row("world-extractor-factional", "travel_explore", "analysis", "extract"),
  row("world-merge-node", "merge", "quick", "extract"),
  row("emotion-verify-node", "mood", "quick", "extract"),
  row("promise-emergence-node", "auto_awesome", "analysis", "extract"),
  row("arc-emergence-node", "show_chart", "analysis", "extract"),
  row("story-sync-agent", "sync", "analysis", "extract"),
  row("chapter-summary-node", "subject", "quick", "extract"),
  row("storytime-drift-node", "schedule", "quick", "extract"),
  row("mention-ledger-node", "group", "quick", "extract"),
  row("feedback-ledger-node", "history_edu", "quick", "extract"),
]);

export const nodeCatalogEntry = (nodeId: string): ChainNodeCatalogEntry | undefined => CHAIN_NODE_CATALOG.get(nodeId);

export const segmentInfoKey = (segment: ChainSegment): string => `chain.segment.${segment}Info`;

const KNOWN_PHASES: readonly (string | null | undefined)[] = ["research", "writing", "declaration"];

export const phaseLabel = (phase: string | null | undefined, t: Lookup): string =>
  t(`chain.phase.${KNOWN_PHASES.includes(phase) ? phase : "other"}`);
