import type { ChainRunState } from "../../agent-panel/records";
import { withEntry } from "../keyed-records";

/** The review that named a run's chapter is over, and the end of the run still leads to its text. */
export function withWrittenChapter(
  runs: Record<string, ChainRunState>,
  sessionId: string,
  chapterId: string | undefined,
): Record<string, ChainRunState> {
  const run = runs[sessionId];
  return run && chapterId ? withEntry(runs, sessionId, { ...run, chapterId }) : runs;
}
