import {
  type AcceptSkipReason,
  acceptText,
  buildChapterAccept,
  type ChapterAcceptContext,
  type FinishedChapterRun,
} from "@tessary/shared-contracts";
import type { AcceptResult } from "../contracts/chapter-chain";

/** Where the text of a run belongs. */
export type ChapterPlace = Omit<ChapterAcceptContext, "nowISO">;

export interface AcceptBuilder {
  place: ChapterPlace;
  onAccept(run: FinishedChapterRun, context: { nowISO: string }): AcceptResult;
  /** The run's text as it can land, whether or not its episode has a chapter. */
  acceptText(run: FinishedChapterRun): AcceptResult;
  /** Why the last text that could not be placed had no place, and the run that wrote it. */
  skipped: { reason?: AcceptSkipReason; runId?: string };
}

export function createAcceptBuilder(place: ChapterPlace): AcceptBuilder {
  const skipped: AcceptBuilder["skipped"] = {};
  return {
    place,
    skipped,
    acceptText: (run) => acceptText(run, { ...place, nowISO: new Date().toISOString() }),
    onAccept(run, { nowISO }) {
      const result = buildChapterAccept(run, { ...place, nowISO });
      if ("skipReason" in result) {
        skipped.reason = result.skipReason;
        if (result.skipReason === "no-chapter") skipped.runId = run.runId;
      }
      return result;
    },
  };
}
