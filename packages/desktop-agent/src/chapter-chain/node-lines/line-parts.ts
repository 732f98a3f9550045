import {
  type ChainFindingRow,
  type ChainNodeArtifactSummary,
  cutText,
  type NodeText,
  recordOf,
  textIn,
} from "@tessary/shared-contracts";
import type { NodeResult, RunSnapshot } from "../../contracts/chapter-chain";

/** How much of a node's work the window is told: rows or entries, and UTF-16 units of one text and of one brief. */
export const CHAIN_ARTIFACT_ITEMS_CAP = 50;
export const CHAIN_ARTIFACT_TEXT_CAP = 200;
export const CHAIN_ARTIFACT_BRIEF_CARD_CHAR_CAP = 8192;

/**
 * Says what a node produced. The run still holds what the node's lap before left, so the output is read from the result.
 */
export type Projector = (run: RunSnapshot, result: NodeResult) => ChainNodeArtifactSummary;

/** There is nothing to show: the artifact is missing or of another shape. */
export const MISSING_SUMMARY: ChainNodeArtifactSummary = { kind: "line", line: { key: "missing" } };

/** A projector that reads nothing but the node's own artifact. */
export function fromArtifact(
  summarize: (artifact: Record<string, unknown>, result: NodeResult) => ChainNodeArtifactSummary,
): Projector {
  return (_run, result) => {
    const artifact = recordOf(result.artifact);
    return artifact ? summarize(artifact, result) : MISSING_SUMMARY;
  };
}

/** A line of one of the page's texts, and what is said behind it. Empty parts say nothing. */
export function lineOf(
  key: string,
  values?: Readonly<Record<string, NodeText | number>>,
  ...more: readonly NodeText[]
): ChainNodeArtifactSummary {
  return { kind: "line", line: [{ key, ...(values && { values }) }, ...more.filter((part) => part !== "")] };
}

export function numCount(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

/** A text as the window gets it; whatever is no text is empty. */
export function capped(value: unknown): string {
  return cutText(textIn(value), CHAIN_ARTIFACT_TEXT_CAP);
}

export function rowsCapped(rows: readonly ChainFindingRow[]): { findings: ChainFindingRow[]; total: number } {
  return { findings: rows.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total: rows.length };
}

export function isErrorArtifactShape(artifact: unknown): boolean {
  return recordOf(artifact)?.error === true;
}

export function errorChainNodeArtifactLine(artifact: unknown, kept?: NodeText): ChainNodeArtifactSummary {
  const reason = capped(recordOf(artifact)?.message) || "unknown error";
  return lineOf("failed", { reason }, kept ?? "");
}

export function blockedChainNodeArtifactLine(message: string): ChainNodeArtifactSummary {
  return lineOf("blocked", { reason: capped(message) });
}
