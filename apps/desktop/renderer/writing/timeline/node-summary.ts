import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { errorText } from "../../locales/error-text";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import type { NodeTier } from "./node-catalog";
import { countChars, formatCharCount } from "./run-times";

/** The writer's text as it is written. */
export interface LiveProse {
  text: string;
  streaming: boolean;
}

export interface NodeSummary {
  /** Behind the node's name. */
  inline: string;
  /** The line that opens the details; empty when only a mark is left to show. */
  details: string;
  hasDetails: boolean;
}

/** A node's line. Where the node has failed, its fault is told in the author's words; behind it may stand its draft. */
export function lineText(line: string, t: Lookup): string {
  const [, fault, keptDraft = ""] = /^节点失败：(.+?)(。写好的这一稿存在 .+)?$/s.exec(line) ?? [];
  return fault ? `节点失败：${errorText(fault, t)}${keptDraft}` : line;
}

/** What a node's row says of its work before it is opened. */
export function summarizeNode(
  { reasoning, tools, summary }: ChainTimelineEntry,
  tier: NodeTier,
  liveProse: LiveProse | undefined,
  t: Lookup,
): NodeSummary {
  const thought = reasoning.reduce((sum, { text }) => sum + text.length, 0);
  const isWriter = tier === "writer";
  const prose = isWriter ? liveProse : undefined;
  const lookedUp = isWriter ? tools.length : 0;
  const parts = [
    tier !== "quick" && thought > 0 && t("chain.thinking.summary", { n: formatCharCount(thought) }),
    lookedUp > 0 && t("chain.tools.summary", { n: lookedUp }),
    prose && t("chain.prose.label"),
    summary && artifactPart(summary, t),
  ];
  const hasDetails = {
    quick: summary?.kind === "brief-card",
    analysis: thought > 0 || summary !== undefined,
    writer: thought > 0 || lookedUp > 0 || prose !== undefined,
  };
  const inline = prose ? t("chain.prose.words", { n: countChars(prose.text).toLocaleString() }) : "";
  return {
    inline: tier === "quick" && summary?.kind === "line" ? lineText(summary.line, t) : inline,
    details: parts.filter(Boolean).join(" ｜ "),
    hasDetails: hasDetails[tier],
  };
}

function artifactPart(summary: ChainNodeArtifactSummary, t: Lookup): string {
  switch (summary.kind) {
    case "findings":
      return t("chain.artifact.findingsSummary", { n: summary.total });
    case "brief-card":
      return t("chain.artifact.briefSummary");
    case "route-decision":
      return t("chain.artifact.routeSummary", { decision: nameOf(summary.decision, t) });
    case "items":
      return t("chain.artifact.itemsSummary", { label: summary.label, n: summary.total });
    default:
      return "";
  }
}
