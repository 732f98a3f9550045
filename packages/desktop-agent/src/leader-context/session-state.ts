import type {
  AgentSession,
  ArcProgressionGap,
  BatchRunState,
  BgTaskRecord,
  CreativeFieldKey,
  CreativePreferences,
  PipelineStageFacts,
  SceneGraphIssue,
  SettingCoverageGap,
  StoredMentionSignal,
  StoryDecision,
} from "@tessary/shared-contracts";

/**
 * What the leader is told at the start of a turn. An absent finding could not be looked for; an empty list was looked for
 * and is clean. The lists are short: the totals count everything that was found.
 */
export interface SessionState {
  session: Partial<
    Pick<AgentSession, "permissionMode" | "participationGear" | "balancedAskCategories" | "trustAdjudication">
  >;
  pipelineStage?: PipelineStage;
  /** Absent while nothing is written. */
  manuscript?: Manuscript;
  /** Written texts on which the author has not decided, by the names of their chapters. */
  waitingChapters?: readonly string[];
  /** The manuscript's next chapter is one of them. */
  isNextWaiting?: boolean;
  /** The chapter of the last run, if that ended on the way. */
  brokenOffChapter?: string;
  /** Null when the file cannot be read, and empty when there is none. */
  authorProfile?: { content: string } | null;
  settingCoverage?: readonly Pick<SettingCoverageGap, "severity" | "message">[];
  settingCoverageTotal?: number;
  characterCardCount?: number;
  arcCoverage?: ArcCoverage;
  mentionSignals?: MentionSignals;
  /** Absent when nothing waits. */
  bgPendingResults?: BgPendingResults;
  /** Newest first. */
  openDecisions?: readonly Pick<StoryDecision, "id" | "summary" | "risk" | "relatedEpisodeId">[];
  openDecisionsTotal?: number;
  /** Errors first. */
  structureIssues?: readonly Omit<SceneGraphIssue, "code">[];
  structureIssuesTotal?: number;
  staleFields?: readonly CreativeFieldKey[];
  staleTotal?: number;
  /** The batch of chapters that is being written. */
  activeBatch?: Pick<BatchRunState, "batchId" | "orderedSceneIds" | "doneSceneIds" | "suspendedSceneIds" | "gear">;
}

/** How far the book is written, by the names of its chapters. */
export interface Manuscript {
  chapterCount: number;
  last: string;
  /** Planned chapters before the last one that are not written, by their episodes. */
  skipped: { episodeId: string; name: string }[];
  /** The next one of the outline. */
  next?: { episodeId: string; name: string; summary?: string };
  /** The titles of promises that have to be kept by then, and are not even planned to be. */
  duePromises: string[];
}

export interface PipelineStage {
  facts: PipelineStageFacts;
  preferences?: CreativePreferences;
  preferencesParseFailed: boolean;
}

export interface ArcCoverage {
  /** The characters that have a growth curve, by name where they have a card, and their number. */
  characterIds: string[];
  totalCurves: number;
  gapTop: Pick<ArcProgressionGap, "message">[];
  gapTotal: number;
  hasCharacterCards: boolean;
  /** Stored entries that are no curves. */
  skippedCurveCount: number;
}

export interface EpisodeMentionSignals {
  episodeId: string;
  signals: StoredMentionSignal[];
}

export type MentionSignals =
  | { kind: "info"; info: { episodes: EpisodeMentionSignals[]; total: number } }
  | { kind: "degraded" }
  /** There is nothing to say, not even that something is missing. */
  | { kind: "silent" };

/** Finished background tasks whose results nobody has fetched, oldest first. */
export interface BgPendingResults {
  top: BgPendingResult[];
  total: number;
}

export interface BgPendingResult extends Pick<BgTaskRecord, "taskId" | "role" | "childSessionId"> {
  /** The beginning of the task's prompt. */
  digest: string;
  completedAt: number;
}
