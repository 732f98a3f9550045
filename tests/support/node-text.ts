import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import { translate } from "../../apps/desktop/renderer/locales/translate";
import { nodeText } from "../../apps/desktop/renderer/writing/timeline/node-summary";

/** What the window says of a node's work, with every text as the author reads it. */
export function asRead(summary: ChainNodeArtifactSummary, locale = "zh-CN"): ChainNodeArtifactSummary {
  const read = (text: Parameters<typeof nodeText>[0]) =>
    nodeText(text, (key, values) => translate(locale, key, values));
  if (summary.kind === "line") return { ...summary, line: read(summary.line) };
  return summary.kind === "items"
    ? { ...summary, label: read(summary.label), items: summary.items.map(read) }
    : summary;
}
