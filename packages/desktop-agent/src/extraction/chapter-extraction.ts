import type { ChapterExtraction } from "../chapter-chain/extraction-segment";
import { createArcEmergenceNode } from "./arc-emergence-node";
import { createChapterSummaryNode } from "./chapter-summary-node";
import { createEmotionVerifyNode } from "./emotion-verify-node";
import { createFeedbackLedgerNode } from "./feedback-ledger-node";
import { createMentionLedgerNode } from "./mention-ledger-node";
import { createPromiseEmergenceNode } from "./promise-emergence-node";
import { createStorySyncNode } from "./story-sync-node";
import { createStoryTimeDriftNode } from "./story-time-drift-node";
import { backfillWorldState } from "./world-backfill";
import { createWorldExtractorNode } from "./world-extractor";
import { createWorldMergeNode } from "./world-merge-node";

/** Everything that reads accepted chapters back into the story's ledgers, as the chapter chain takes it. */
export const chapterExtraction: ChapterExtraction = {
  backfillWorldState,
  createWorldExtractorNode,
  createWorldMergeNode,
  createEmotionVerifyNode,
  createPromiseEmergenceNode,
  createArcEmergenceNode,
  createChapterSummaryNode,
  createStoryTimeDriftNode,
  createMentionLedgerNode,
  createStorySyncNode,
  createFeedbackLedgerNode,
};
