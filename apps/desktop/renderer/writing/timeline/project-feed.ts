import { CHAIN_NODE_ORDER } from "@tessary/shared-contracts";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { CHAIN_NODE_SEGMENTS, type ChainSegment, nodeCatalogEntry } from "./node-catalog";

type Entries = readonly ChainTimelineEntry[];

export interface RouteDecision {
  decision: string;
  reason: string;
}

/** Once through the nodes that write and review. */
export interface TimelineLap {
  /** From 1. */
  index: number;
  entries: ChainTimelineEntry[];
  /** A route decision has ended it; only the last lap can be open. */
  closed: boolean;
  routeDecision?: RouteDecision;
}

/** One segment of a run as the timeline shows it, with the nodes that have not worked yet. */
export type TimelineFeedBlock =
  | { kind: "plain"; segment: "plan" | "extract"; entries: ChainTimelineEntry[]; pendingNodeIds: string[] }
  | { kind: "loop"; laps: TimelineLap[]; pendingNodeIds: string[] };

export interface TimelineFeedMeta {
  startedAt: number | null;
  activeSegment: ChainSegment | null;
  currentLap: number | null;
  completedLaps: number;
}

/** Always three blocks: plan, loop, extract. */
export function projectTimelineFeed(entries: Entries): TimelineFeedBlock[] {
  const bySegment = entriesBySegment(entries);
  return CHAIN_NODE_SEGMENTS.map((segment) => {
    if (segment !== "loop") {
      const entries = bySegment[segment];
      return { kind: "plain", segment, entries, pendingNodeIds: pendingNodes(segment, entries) };
    }
    const laps = lapsOf(bySegment.loop);
    return { kind: "loop", laps, pendingNodeIds: pendingNodes(segment, laps.at(-1)?.entries ?? []) };
  });
}

/** A node that nobody here knows belongs to the segment of the one before it. */
function entriesBySegment(entries: Entries): Record<ChainSegment, ChainTimelineEntry[]> {
  const bySegment: Record<ChainSegment, ChainTimelineEntry[]> = { plan: [], loop: [], extract: [] };
  let segment: ChainSegment = "plan";
  for (const entry of entries) {
    segment = nodeCatalogEntry(entry.nodeId)?.segment ?? segment;
    bySegment[segment].push(entry);
  }
  return bySegment;
}

const pendingNodes = (segment: ChainSegment, entries: Entries): string[] =>
  CHAIN_NODE_ORDER.filter(
    (id) => nodeCatalogEntry(id)?.segment === segment && !entries.some(({ nodeId }) => nodeId === id),
  );

function lapsOf(entries: Entries): TimelineLap[] {
  const laps: TimelineLap[] = [];
  for (const entry of entries) {
    let lap = laps.at(-1);
    if (!lap || lap.closed) {
      lap = { index: laps.length + 1, entries: [], closed: false };
      laps.push(lap);
    }
    lap.entries.push(entry);
    const routeDecision = routeDecisionOf(entry);
    if (routeDecision) Object.assign(lap, { closed: true, routeDecision });
  }
  return laps;
}

/** Where the run went after a lap, also while the deciding node still works. */
export function routeDecisionOf({ nodeId, summary }: ChainTimelineEntry): RouteDecision | undefined {
  if (nodeId !== "route-agent" || summary?.kind !== "route-decision") return undefined;
  return { decision: summary.decision, reason: summary.reason };
}

export function routeDecisionTone(decision: string): "ok" | "warn" | "loop" {
  const lower = decision.toLowerCase();
  if (lower.startsWith("accept")) return "ok";
  return lower.includes("escalate") ? "warn" : "loop";
}

/** Where the run stands. The active segment is the last that has begun, whatever arrived last. */
export function projectTimelineFeedMeta(entries: Entries): TimelineFeedMeta {
  const meta: TimelineFeedMeta = {
    startedAt: entries[0]?.at ?? null,
    activeSegment: null,
    currentLap: null,
    completedLaps: 0,
  };
  for (const block of projectTimelineFeed(entries)) {
    if (block.kind === "plain") {
      if (block.entries.length > 0) meta.activeSegment = block.segment;
      continue;
    }
    const last = block.laps.at(-1);
    if (!last) continue;
    meta.activeSegment = "loop";
    meta.currentLap = last.index;
    meta.completedLaps = block.laps.filter(({ closed }) => closed).length;
  }
  return meta;
}

export const lastEntryOfNode = (entries: Entries, nodeId: string): ChainTimelineEntry | undefined =>
  entries.findLast((entry) => entry.nodeId === nodeId);
