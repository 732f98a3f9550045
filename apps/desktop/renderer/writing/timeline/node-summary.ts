/*
 * Turns a timeline entry into the two short texts of its row: one beside the name, and one on the
 * line that opens the details. summarizeNode decides by tier what counts as details and gathers
 * the parts, leaving the artifact to artifactPart. Texts that the run itself supplies pass through
 * nodeText, which resolves nested ones from the inside out.
 */
import type { ChainNodeArtifactSummary, NodeText } from "@tessary/shared-contracts";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { formatCount } from "../../shell/format-count";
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
  /** The line that opens the details. */
  details: string;
  hasDetails: boolean;
}

/** What a node says of its work, in the language of the window. */
export function nodeText(said: NodeText, t: Lookup): string {
  if (typeof said === "string") return said;
  // The string case has to come first, since the in operator throws on a string. A list is joined
  // without a separator, so its parts bring their own punctuation.
  if (!("key" in said)) return said.map((part) => nodeText(part, t)).join("");
  const values = Object.entries(said.values ?? {}).map(([name, value]) => [
    name,
    typeof value === "number" ? value : nodeText(value, t),
  ]);
  return t(`chain.line.${said.key}`, Object.fromEntries(values));
}

/** What a node's row says of its work before it is opened. */
export function summarizeNode(
  { reasoning, tools, summary }: ChainTimelineEntry,
  tier: NodeTier,
  liveProse: LiveProse | undefined,
  t: Lookup,
): NodeSummary {
  // Counts UTF-16 units, white space included, while the prose below is counted by countChars
  // without it.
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
  // A writer's summary alone opens nothing, and neither does a line in tier analysis. In tier
  // quick only a brief card opens, so findings there leave the inline text empty and give no
  // details.
  const hasDetails = {
    quick: summary?.kind === "brief-card",
    analysis: thought > 0 || (summary !== undefined && summary.kind !== "line"),
    writer: thought > 0 || lookedUp > 0 || prose !== undefined,
  }[tier];
  const words = prose?.text ? t("chain.prose.words", { n: formatCount(countChars(prose.text)) }) : "";
  // Left out once there are details, because artifactPart has already put the same line into them.
  const line = summary?.kind === "line" && !hasDetails ? nodeText(summary.line, t) : "";
  return { inline: words || line, details: parts.filter(Boolean).join(" ｜ "), hasDetails };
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
      return t("chain.artifact.itemsSummary", { label: nodeText(summary.label, t), n: summary.total });
    default:
      return nodeText(summary.line, t);
  }
}
