import type { ChapterBrief } from "../chapter-run/chapter-brief";

/** The node id under which a chapter run reports on itself as a whole. */
export const CHAIN_RUN_SENTINEL_NODE_ID = "__chain_run__";

export type ChainRunStatus = "running" | "paused" | "blocked" | "error" | "aborted" | "completed";
export type ChainPauseKind = "escalate" | "brief" | "draft" | "revision-guard" | "final";
export type ChainNodeStatus = "done" | "blocked" | "error";

/** A piece of a node's answer. */
export interface ChainPiece {
  nodeId: string;
  role: string;
  /** Only of the node that writes the draft. */
  phase?: "writing" | "research" | "declaration";
  messageId: string;
  channel: "text" | "reasoning" | "tool";
  delta: string;
}

/** What a node produced, small enough for the page. */
export interface ChainNodeArtifact {
  nodeId: string;
  role: string;
  summary: ChainNodeArtifactSummary;
}

/**
 * Words for the author: as they stand, or the key of one of the page's texts with what stands in it. A list is read as one
 * line.
 */
export type NodeText =
  | string
  | { key: string; values?: Readonly<Record<string, NodeText | number>> }
  | readonly NodeText[];

/** What a node's artifact looks like on the page. */
export type ChainNodeArtifactSummary =
  | { kind: "line"; line: NodeText }
  | { kind: "brief-card"; brief: ChapterBrief }
  | { kind: "findings"; verdict?: string; summary: string; findings: ChainFindingRow[]; total: number }
  | { kind: "items"; label: NodeText; items: NodeText[]; total: number }
  | { kind: "route-decision"; decision: string; reason: string };

export interface ChainFindingRow {
  label: string;
  severity: string;
  quote: string;
  note: string;
}

export interface ChainToolCall {
  nodeId: string;
  toolName: string;
  inputSummary: string;
  resultCount: number;
  status: "ok" | "error";
}
