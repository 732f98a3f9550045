import type {
  BgTaskNotify,
  BgTaskStatus,
  BridgeNotice as BridgeNoticeData,
  ChainNodeArtifactSummary,
  ChainNodeStatus,
  ChainToolCall,
  ContextUsage,
  MessageAttachment,
  ModelFallback,
  ModelRef,
  PassageProposal,
  PendingConfirmation,
  ProfileProposal,
  ProposalOrigin,
  ResearchSuspension,
  SessionMessage,
  SettingProposal,
  TextRange,
} from "@tessary/shared-contracts";

/** One line of the conversation in view: the stored message and what only the window knows of it. */
export interface AgentMessage extends SessionMessage {
  references?: MessageReference[];
  /** The answer is still being written. */
  streaming?: boolean;
  /** Nothing has arrived for a minute. */
  stalled?: boolean;
  /** The tool whose call the model is preparing. */
  streamingToolName?: string;
  /** Restored by an automatic resume: the last reply is not played again. */
  settledHistory?: boolean;
}

/** What the author pinned to a message. A picture that was just sent carries its preview. */
export type MessageReference =
  | Exclude<MessageAttachment, { type: "image" }>
  | (Extract<MessageAttachment, { type: "image" }> & { dataUrl?: string });

/** A change that waits for the author's decision. Those of the plan wait in the store's `creative-fields`. */
export type PendingDiff = TextDiff | DocumentProposal;
export type TextDiff = PassageDiff | ChapterDiff;
export type DocumentProposal = SettingProposal | ProfileProposal;
export type PassageDiff = PassageProposal;

/** A file that the tool has already written. */
export interface ChapterDiff {
  kind: "chapter";
  id: string;
  origin?: ProposalOrigin;
  toolId: string;
  /** "unknown" when the tool named none. */
  fileName: string;
  content: string;
  chapterId?: string;
  previousContent?: string | null;
  /** Missing when the tool took no snapshot; then the write cannot be undone. */
  existedBefore?: boolean;
  /** Relative to the project folder. */
  filePath?: string;
}

/** Every session without pending diffs reads this one list, so that selectors answer the same value. */
export const EMPTY_PENDING_DIFFS: readonly PendingDiff[] = Object.freeze([]);

/** A tool call that waits for the author's yes or no. */
export type PendingToolConfirm = PendingConfirmation;

/** A passage whose place the author has to pick. */
export interface PassageResolve
  extends Pick<PassageDiff, "sourceType" | "chapterId" | "filePath" | "originalText" | "replacement"> {
  diffId: string;
  reason: "ambiguous" | "not-found";
  candidates: PassageCandidate[];
}

export interface PassageCandidate extends TextRange {
  excerpt: string;
}

export type ReviewStage = "brief" | "draft" | "revision-guard" | "final";
export type ReviewAction = "continue" | "accept" | "redo" | "abort";

/** A chapter run that waits for the author. */
export interface PausedReview {
  type: "chapter_review";
  /** Runs of an older version name others. */
  stage: ReviewStage | (string & {});
  resumeOptions: ReviewAction[];
  /** The run that waits. */
  chainId?: string;
  chapterId?: string;
  draftTitle?: string;
  draftContent?: string;
  briefContent?: unknown;
  /** What the guard found, as the run reports it. */
  revisionGuard?: Record<string, unknown>;
  reviewSummary?: { verdict: string; reasons: string[]; loopCount: number; capExhausted: boolean };
  lintReport?: string;
  researchSuspension?: ResearchSuspension;
}

/** A session's chapter run as its card shows it. */
export interface ChainRunState {
  sessionId: string;
  status: "running" | "paused" | "completed" | "error" | "aborted";
  /** In the order in which they were first done. */
  completedNodes: string[];
  currentNodeId: string | null;
  errorNodeId: string | null;
  streamNodeId: string | null;
  streamRole: string | null;
  streamPhase: string | null;
  streamText: string;
  streaming: boolean;
  updatedAt: number;
  modelSwitch?: { from: ModelRef; to: ModelRef; reason: string; nodeId: string; at: number };
  /** The end of what the node is thinking. */
  reasoningPreview?: string;
  /** The episode whose chapter it writes. */
  episodeId?: string;
  /** The chapter that it has written. */
  chapterId?: string;
  /** What that chapter is called until the story has it. */
  draftTitle?: string;
}

/** What each node of a chapter run did, for the writing page. */
export interface ChainTimeline {
  sessionId: string;
  entries: ChainTimelineEntry[];
  updatedAt: number;
  /** A pause is no end. */
  runEnded?: boolean;
}

export interface ChainTimelineEntry {
  nodeId: string;
  /** Counts the runs of the node; -1 until its artifact has told. */
  seq: number;
  status: "running" | ChainNodeStatus;
  tools: ChainToolCall[];
  reasoning: ReasoningSegment[];
  summary?: ChainNodeArtifactSummary;
  at: number;
}

/** In place of a timeline that is not there, so that whatever is computed from its entries is computed once. */
export const EMPTY_TIMELINE_ENTRIES: readonly ChainTimelineEntry[] = Object.freeze([]);

export interface ReasoningSegment {
  /** The model's attempt or round. */
  messageId: string;
  phase?: string;
  text: string;
}

export interface ModelFallbackNotice extends ModelFallback {
  id: string;
  at: number;
  /** The id of the node, or the role of the child agent, that it happened to; the leader has none. */
  worker?: string;
}

export interface BridgeNotice {
  id: string;
  /** A kind of a newer version is shown by its name. */
  notice: BridgeNoticeData["notice"] | (string & {});
  toolName?: string;
  at: number;
}

export const EMPTY_NOTICES: readonly ModelFallbackNotice[] = Object.freeze([]);
export const EMPTY_BRIDGE_NOTICES: readonly BridgeNotice[] = Object.freeze([]);

/** How full the session's context was when it last told. */
export interface SessionContextUsage extends ContextUsage {
  updatedAt: number;
}

/** A child agent's work beside the conversation. */
export interface BgTaskEntry {
  childSessionId: string;
  taskId: string | null;
  parentSessionId: string | null;
  role: string;
  status: BgTaskStatus;
  notify: BgTaskNotify;
  projectPath?: string;
  /** The beginning of the task's prompt. */
  digest?: string;
  error?: string;
  startedAt: number;
  updatedAt: number;
}
