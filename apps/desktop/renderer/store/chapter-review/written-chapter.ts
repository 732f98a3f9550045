import type { ChainRunState } from "../../agent-panel/records";
import { withEntry } from "../keyed-records";

/** The review that named a run's chapter is over, and the end of the run still leads to its text. */
export function withWrittenChapter(
  runs: Record<string, ChainRunState>,
  sessionId: string,
  { chapterId, draftTitle }: Pick<ChainRunState, "chapterId" | "draftTitle">,
): Record<string, ChainRunState> {
  const run = runs[sessionId];
  if (!run || !(chapterId || draftTitle)) return runs;
  return withEntry(runs, sessionId, { ...run, ...(chapterId && { chapterId }), ...(draftTitle && { draftTitle }) });
}
