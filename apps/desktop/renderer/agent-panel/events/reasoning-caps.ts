import { filterKeyed } from "../../store/keyed-records";
import type { ChainTimeline, ChainTimelineEntry } from "../records";

/** Characters of reasoning that one timeline keeps, and all of the window together. */
export const TIMELINE_REASONING_CAP = 256 * 1024;
export const WINDOW_REASONING_CAP = 2 * 1024 * 1024;

const reasoningLength = (entries: readonly ChainTimelineEntry[]): number =>
  entries.reduce((sum, { reasoning }) => reasoning.reduce((length, { text }) => length + text.length, sum), 0);

/** Gives up the oldest reasoning first. The entries themselves stay. */
export function withinReasoningCap(entries: ChainTimelineEntry[]): ChainTimelineEntry[] {
  let excess = reasoningLength(entries) - TIMELINE_REASONING_CAP;
  if (excess <= 0) return entries;
  return entries.map((entry) => {
    let dropped = 0;
    for (const { text } of entry.reasoning) {
      if (excess <= 0) break;
      excess -= text.length;
      dropped += 1;
    }
    return dropped > 0 ? { ...entry, reasoning: entry.reasoning.slice(dropped) } : entry;
  });
}

type Timelines = Record<string, ChainTimeline>;

/** Ended runs that the author does not look at give up their reasoning, and at last themselves. */
export function withinWindowCap(
  { selectedChainSessionId }: { selectedChainSessionId: string | null },
  timelines: Timelines,
): { chainTimelineBySession: Timelines } {
  let excess = Object.values(timelines).reduce((sum, { entries }) => sum + reasoningLength(entries), 0);
  excess -= WINDOW_REASONING_CAP;
  if (excess <= 0) return { chainTimelineBySession: timelines };

  const candidates = Object.values(timelines)
    .filter(({ sessionId, runEnded }) => runEnded && sessionId !== selectedChainSessionId)
    .sort((a, b) => a.updatedAt - b.updatedAt);
  const stripped: Timelines = {};
  for (const timeline of candidates) {
    const length = reasoningLength(timeline.entries);
    if (excess <= 0 || length === 0) continue;
    excess -= length;
    const entries = timeline.entries.map((entry) => ({ ...entry, reasoning: [] }));
    stripped[timeline.sessionId] = { ...timeline, entries };
  }
  const isCandidate = (sessionId: string) => candidates.some((candidate) => candidate.sessionId === sessionId);
  return {
    chainTimelineBySession:
      excess > 0 ? filterKeyed(timelines, (sessionId) => !isCandidate(sessionId)) : { ...timelines, ...stripped },
  };
}
