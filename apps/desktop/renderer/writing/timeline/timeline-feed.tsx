/*
 * Draws a whole chapter run as three sections, one per segment, with the rows of the nodes that
 * worked and below them those still pending. projectTimelineFeed splits the entries into blocks,
 * and rowOf turns each entry into a NodeRow with its duration and, for the latest writer entry,
 * the live prose. Durations need an entry's place in the undivided list, since its end is the
 * start of the next entry, even in another segment. Without entries an idle text follows the
 * sections.
 */
import { useMemo } from "react";
import { extractChainDraftView } from "../../agent-panel/list/chain-draft";
import {
  type ChainRunState,
  type ChainTimeline,
  type ChainTimelineEntry,
  EMPTY_TIMELINE_ENTRIES,
} from "../../agent-panel/records";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { LapBlock } from "./lap";
import { type ChainSegment, segmentInfoKey } from "./node-catalog";
import { NodeRow, PendingNodeRow } from "./node-row";
import type { LiveProse } from "./node-summary";
import { lastEntryOfNode, projectTimelineFeed } from "./project-feed";
import { entryDurationMs, formatNodeDuration, isWorthTelling } from "./run-times";
import styles from "./timeline-feed.module.css";

const WRITER = "draft-writer-agent";

interface ChainTimelineFeedProps {
  timeline: ChainTimeline | undefined;
  run: ChainRunState | undefined;
  /** The time, where it is not that of the clock. */
  now?: number;
}

/** A chapter run from its first node on: planning, the laps of writing and review, and what was read back. */
export function ChainTimelineFeed({ timeline, run, now = Date.now() }: ChainTimelineFeedProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const entries = timeline?.entries ?? EMPTY_TIMELINE_ENTRIES;
  const blocks = useMemo(() => projectTimelineFeed(entries), [entries]);
  // Keyed by the entry objects themselves: the blocks hold the same objects as the list, so a row
  // finds its place in the whole run from within its segment or lap. Copying entries on the way
  // would break this.
  const places = useMemo(() => new Map(entries.map((entry, at) => [entry, at])), [entries]);
  // Several laps can each have a writer entry. The streamed text goes to the last one only, which
  // rowOf recognises by identity.
  const writer = useMemo(() => lastEntryOfNode(entries, WRITER), [entries]);
  const liveProse = useLiveProse(run);
  const status = run?.status ?? "running";
  // A missing or paused run does not count as ended. The check for undefined also lets the
  // compiler accept run.updatedAt below.
  const isEnded = run !== undefined && status !== "running" && status !== "paused";
  // This bounds only the last entry; the others end where the next one begins.
  const end = isEnded ? run.updatedAt : now;

  const rowOf = (entry: ChainTimelineEntry) => {
    const place = places.get(entry) ?? 0;
    // An entry at 1_000 with the next at 62_000 gives 61_000, shown as 1m01s. Below a second the
    // row gets an empty text and draws no time.
    const duration = entryDurationMs(entries, place, end);
    return (
      <NodeRow
        // A run only adds entries, so that their places name them.
        key={`${entry.at}-${place}`}
        entry={entry}
        duration={isWorthTelling(duration) ? formatNodeDuration(duration) : ""}
        liveProse={entry === writer ? liveProse : undefined}
        t={t}
      />
    );
  };

  return (
    <div className={styles.feed} data-ended={isEnded || undefined}>
      {blocks.map((block) => {
        const segment = block.kind === "loop" ? "loop" : block.segment;
        return (
          <section key={segment} className={styles.segment} data-segment={segment}>
            <SegmentHead segment={segment} t={t} />
            <ol>
              {block.kind === "plain"
                ? block.entries.map(rowOf)
                : block.laps.map((lap) => <LapBlock key={lap.index} lap={lap} rows={lap.entries.map(rowOf)} t={t} />)}
            </ol>
            {block.pendingNodeIds.length > 0 && (
              <ul className={styles.pending}>
                {block.pendingNodeIds.map((nodeId) => (
                  <PendingNodeRow key={nodeId} nodeId={nodeId} t={t} />
                ))}
              </ul>
            )}
          </section>
        );
      })}
      {entries.length === 0 && (
        <p className={styles.idle} data-status={status} role="status">
          {t(`writing.timeline.${idleKey(status)}`)}
        </p>
      )}
    </div>
  );
}

function SegmentHead({ segment, t }: { segment: ChainSegment; t: Lookup }) {
  return (
    <header>
      <h2>{t(`chain.segment.${segment}`)}</h2>
      <hr />
      {t(segmentInfoKey(segment))}
    </header>
  );
}

function idleKey(status: ChainRunState["status"]): string {
  if (status === "paused") return "idlePaused";
  // Completed, failed and aborted runs share idleEmpty.
  return status === "running" ? "idleRunning" : "idleEmpty";
}

/** The writer's text while it arrives. After a failure it stays: it is all that the author has of the chapter. */
function useLiveProse(run: ChainRunState | undefined): LiveProse | undefined {
  const { streamNodeId, streaming = false, status, streamText: text = "" } = run ?? {};
  // A completed run that no longer streams shows no live prose, and neither does text streamed by
  // another node.
  const isShown = streamNodeId === WRITER && (streaming || status === "aborted" || status === "error") && text !== "";
  // Keeps the same object until the text or streaming changes, so that this prop alone does not
  // make the memoized NodeRow draw again.
  return useMemo(
    () => (isShown ? { text: extractChainDraftView(text).text, streaming } : undefined),
    [isShown, text, streaming],
  );
}
