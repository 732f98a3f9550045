import { memo, useMemo } from "react";
import { nodeDisplayName } from "../../agent-panel/labels/node-label";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { Badge } from "../../kit/badge";
import { Fold, useFold } from "../../kit/fold";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { ArtifactCard } from "./artifact-card";
import { artifactChipView, badgeToneOfChip } from "./artifact-chip";
import { type NodeTier, nodeCatalogEntry } from "./node-catalog";
import styles from "./node-row.module.css";
import { type LiveProse, summarizeNode } from "./node-summary";
import { ProseStream } from "./prose-stream";
import { groupReasoningByPhase, ReasoningGroup } from "./reasoning-group";
import { ToolRows } from "./tool-rows";

interface NodeRowProps {
  entry: ChainTimelineEntry;
  /** How long it has worked; empty when that cannot be told. As a text, so that a row draws again only when it changes. */
  duration: string;
  /** Of the entry that writes the chapter now, or was stopped while it did. */
  liveProse: LiveProse | undefined;
  t: Lookup;
}

/** One time that a node worked. */
export const NodeRow = memo(function NodeRow({ entry, duration, liveProse, t }: NodeRowProps) {
  const { nodeId, status, summary } = entry;
  const known = nodeCatalogEntry(nodeId);
  const tier = known?.tier ?? "analysis";
  // After a failure the prose is all that the author has of the chapter: it stays in sight.
  const fold = useFold(status === "running" || liveProse !== undefined);
  const chip = artifactChipView(summary, t);
  const { inline, details, hasDetails } = summarizeNode(entry, tier, liveProse, t);
  return (
    <li
      className={styles.node}
      data-node={nodeId}
      data-status={status}
      data-tier={tier}
      data-tone={status === "blocked" ? "error" : status}
    >
      <div className={styles.head}>
        {known && <Icon name={known.icon} />}
        <span className={styles.name}>{nodeDisplayName(nodeId, t)}</span>
        {inline && (
          <span className={styles.inline} title={inline}>
            {inline}
          </span>
        )}
        <span className={styles.end}>
          {chip && <Badge tone={badgeToneOfChip[chip.tone]}>{chip.text}</Badge>}
          {duration && <time>{duration}</time>}
        </span>
      </div>
      {hasDetails && (
        <Fold {...fold} className={styles.details} data-open={fold.open}>
          <span className={styles.line}>{details}</span>
        </Fold>
      )}
      {hasDetails && fold.open && <NodeDetails entry={entry} tier={tier} liveProse={liveProse} t={t} />}
    </li>
  );
});

interface NodeDetailsProps extends Pick<NodeRowProps, "entry" | "liveProse" | "t"> {
  tier: NodeTier;
}

function NodeDetails({ entry, tier, liveProse, t }: NodeDetailsProps) {
  const { reasoning, status, summary, tools } = entry;
  const groups = useMemo(() => groupReasoningByPhase(reasoning), [reasoning]);
  const hasCard = tier === "analysis" || (tier === "quick" && summary?.kind === "brief-card");
  return (
    <div className={styles.body}>
      {tier !== "quick" &&
        groups.map((group, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: groups are only added at the end
          <ReasoningGroup key={at} group={group} live={status === "running" && at === groups.length - 1} t={t} />
        ))}
      {tier === "writer" && <ToolRows tools={tools} t={t} />}
      {tier === "writer" && liveProse && <ProseStream prose={liveProse} t={t} />}
      {hasCard && summary && <ArtifactCard summary={summary} t={t} />}
    </div>
  );
}

/** A node that has not worked yet. */
export function PendingNodeRow({ nodeId, t }: { nodeId: string; t: Lookup }) {
  return (
    <li data-node={nodeId} data-status="pending">
      <Icon name={nodeCatalogEntry(nodeId)?.icon} small />
      {nodeDisplayName(nodeId, t)}
    </li>
  );
}
