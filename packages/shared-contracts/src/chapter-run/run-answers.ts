import type { ChainRunStatus } from "../agent/chapter-run-progress";
import type { ChapterAcceptance } from "../chapter-files/chapter-acceptance";
import type { FieldPatchEntry } from "../project-document/field-patches";
import type { ResearchSuspension } from "./research-verdict";
import type { RevisionIntent } from "./revision-intent";

/** What a written chapter changes in the story's plan: waiting for the author, or written already. */
export interface StorySyncOutcome {
  storySyncReview?: { note: string; patches: FieldPatchEntry[] };
  storySyncLanded?: { note: string; fields: string[] };
}

/** Where a chapter run stands after the author's decision on its pause. */
export interface ResumedChapterRun extends StorySyncOutcome {
  status: ChainRunStatus;
  errors?: string[];
  /** "brief", "draft", "revision-guard" or "final"; older runs name others. */
  pausedStage?: string;
  /** The same at every pause of a run. */
  chainId?: string;
  researchSuspension?: ResearchSuspension;
  draftContent?: string;
  briefContent?: unknown;
  revisionGuard?: Record<string, unknown>;
  reviewSummary?: { verdict: string; reasons: string[]; loopCount: number; capExhausted: boolean };
  lintReport?: string;
  escalateFindings?: unknown[];
  planEscalate?: unknown;
  routeDecision?: { decision: string; reason: string };
  chapter_accept?: ChapterAcceptance;
  /** The accepted chapter lies in its file. */
  chapterPersisted?: boolean;
  /** Where the archive holds the text that the author had corrected, once it no longer waits. */
  correctedDraft?: string;
  draftTitle?: string;
  /** The text as the run has it, whether or not there is a review to go with it. */
  draftText?: string;
  draftWordCount?: number;
}

/** How far the ledgers of a chapter follow its text. */
export interface ChapterDerivation {
  chapterId: string;
  episodeId?: string;
  summaryPresent: boolean;
  synopsisStale: boolean;
  stale: boolean;
}

/** `reason` names the holder when the project is busy. */
export interface ReExtractionAnswer extends StorySyncOutcome {
  ok: boolean;
  reason?: string;
  chapterId?: string;
}

export type RevisionIntentAnswer = { intent: RevisionIntent } | { intent: null; error: string };
