import { isFilledText, type ResearchSuspension, recordOf, textsIn } from "@tessary/shared-contracts";
import type { PausedReview, ReviewAction } from "../records";

const USUAL_OPTIONS: ReviewAction[] = ["continue", "redo", "abort"];

/** A chapter run's pause, with everything that the author needs to decide. */
export function pausedReviewOf(metadata: Record<string, unknown>): PausedReview {
  const { stage, chapterId, draftContent, briefContent, lintReport } = metadata;
  const options = textsIn(metadata.resumeOptions) as ReviewAction[];
  const revisionGuard = recordOf(metadata.revisionGuard);
  const { draftTitle, chainId } = recordOf(metadata.summary) ?? {};
  // The run's own records, handed on as they are.
  const reviewSummary = recordOf(metadata.reviewSummary) as PausedReview["reviewSummary"];
  const researchSuspension = recordOf(metadata.researchSuspension) as ResearchSuspension | undefined;
  return {
    type: "chapter_review",
    stage: isFilledText(stage) ? stage : "draft",
    resumeOptions: options.length > 0 ? options : USUAL_OPTIONS,
    ...(isFilledText(chainId) && { chainId }),
    ...(isFilledText(chapterId) && { chapterId }),
    ...(isFilledText(draftTitle) && { draftTitle }),
    ...(typeof draftContent === "string" && { draftContent }),
    ...(briefContent !== undefined && { briefContent }),
    ...(researchSuspension && { researchSuspension }),
    ...(revisionGuard && { revisionGuard }),
    ...(reviewSummary && { reviewSummary }),
    ...(typeof lintReport === "string" && { lintReport }),
  };
}
