/*
 * Projects the timeline of a chain run into what is shown or copied when it is over. For a
 * finished run, the last entry of a node decides, and the kind of its summary makes it a count or
 * a note. For a failed run, error lines are gathered from all entries instead, earlier ones
 * included. The functions keep no state and work from their arguments alone.
 */
import { isFilledText, type NodeText } from "@tessary/shared-contracts";
import type { ChainRunState, ChainTimelineEntry } from "../../agent-panel/records";
import type { Lookup } from "../../locales/translate";
import type { ChapterRecord } from "../../store/chapter-files/chapter-record";
import { nodeText } from "../timeline/node-summary";
import { lastEntryOfNode } from "../timeline/project-feed";

type Entries = readonly ChainTimelineEntry[];

export interface OutcomeCount {
  metric: "worldEvents" | "promises";
  count: number;
}

export interface OutcomeNote {
  metric: "chapterSummary" | "arcBeats" | "promiseNote" | "storySync" | "feedbackLedger";
  line: NodeText;
}

/** What a finished run left behind. */
export interface OutcomeRows {
  /** The chapter's file, inside the project folder. */
  prose: { chapterId: string; path: string } | null;
  counts: OutcomeCount[];
  notes: OutcomeNote[];
}

/**
 * These nodes are added up into the single worldEvents count; an id left out here would be missing
 * from the sum without any error.
 */
export const OUTCOME_WORLD_EXTRACTOR_IDS: readonly string[] = [
  "world-extractor-physical",
  "world-extractor-cognitive",
  "world-extractor-emotional",
  "world-extractor-relational",
  "world-extractor-factional",
];

/**
 * The order of this table is the order of the notes in the result, whatever order the nodes ran
 * in.
 */
const NOTES: readonly (readonly [nodeId: string, metric: OutcomeNote["metric"]])[] = [
  ["chapter-summary-node", "chapterSummary"],
  ["arc-emergence-node", "arcBeats"],
  ["promise-emergence-node", "promiseNote"],
  ["story-sync-agent", "storySync"],
  ["feedback-ledger-node", "feedbackLedger"],
];

interface OutcomeInput {
  entries: Entries;
  pendingChapterCandidateChapterId: string | null;
  /** The chapter of the run's last review. */
  reviewedChapterId?: string | undefined;
  novelChapters: readonly ChapterRecord[];
}

export function projectOutcomeRows(input: OutcomeInput): OutcomeRows {
  const { entries, pendingChapterCandidateChapterId, reviewedChapterId, novelChapters } = input;
  // A chapter that waits as a candidate goes before the one last reviewed, which is used only when
  // there is no candidate.
  const chapterId = pendingChapterCandidateChapterId ?? reviewedChapterId;
  // Undefined when the chapter is unknown or has no sections. Only the first section's file is
  // considered.
  const path = novelChapters.find(({ id }) => id === chapterId)?.sections[0]?.contentFile;
  // An undefined total becomes an empty array and vanishes in the flattening, while a total of 0
  // stays in the list.
  const events = OUTCOME_WORLD_EXTRACTOR_IDS.flatMap((nodeId) => totalOf(entries, nodeId) ?? []);
  const promises = totalOf(entries, "promise-emergence-node");
  const counts: OutcomeCount[] = [];
  // The test is on how many nodes reported, not on the sum: totals of 0 and 3 give a count of 3,
  // and a lone 0 still gives a row with count 0.
  if (events.length > 0) counts.push({ metric: "worldEvents", count: events.reduce((sum, total) => sum + total, 0) });
  if (promises !== undefined) counts.push({ metric: "promises", count: promises });
  return {
    prose: chapterId && isFilledText(path) ? { chapterId, path } : null,
    counts,
    notes: NOTES.flatMap(([nodeId, metric]) => noteRowOf(entries, nodeId, metric) ?? []),
  };
}

/** Only a node's last word counts, also when it is of another kind than an earlier one. */
function totalOf(entries: Entries, nodeId: string): number | undefined {
  const summary = lastEntryOfNode(entries, nodeId)?.summary;
  return summary?.kind === "items" ? summary.total : undefined;
}

/**
 * The counterpart of the totals: a node whose last summary is a list of items gives no note, so
 * one node cannot yield both a count and a note.
 */
export function noteRowOf(entries: Entries, nodeId: string, metric: OutcomeNote["metric"]): OutcomeNote | undefined {
  const summary = lastEntryOfNode(entries, nodeId)?.summary;
  return summary?.kind === "line" ? { metric, line: summary.line } : undefined;
}

/** What the nodes that failed said of it. */
export const projectOutcomeErrorLines = (entries: Entries): NodeText[] =>
  entries.flatMap(({ status, summary }) =>
    (status === "error" || status === "blocked") && summary?.kind === "line" ? [summary.line] : [],
  );

/**
 * Used by the card and by the diagnostic text alike, so both name the same node. The current node
 * stands in when no error node was recorded.
 */
export const failedNodeOf = ({ errorNodeId, currentNodeId }: ChainRunState): string | null =>
  errorNodeId ?? currentNodeId;

/**
 * Ignores the key and joins the values with spaces, so { node: "a", n: 2 } reads "a 2" and no
 * wording of the window's language comes in through the lookup.
 */
const asLogged: Lookup = (_key, values = {}) => Object.values(values).join(" ");

/** For whoever looks into the failure; in the words of the log. */
export function diagnosticText(sessionId: string, run: ChainRunState, errorLines: readonly NodeText[]): string {
  // One fact per line under a fixed label. An empty list of completed nodes joins to an empty
  // string, which is why the fallback there uses || and not ??.
  return [
    `chain session: ${sessionId}`,
    `status: ${run.status}`,
    `errorNode: ${failedNodeOf(run) ?? "unknown"}`,
    `completedNodes: ${run.completedNodes.join(", ") || "(none)"}`,
    ...errorLines.map((line) => `error: ${nodeText(line, asLogged)}`),
  ].join("\n");
}
