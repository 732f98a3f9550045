import type {
  AcceptSkipReason,
  AgentSession,
  ArcBeat,
  ArchiveIssue,
  ChainNodeArtifact,
  ChainNodeArtifactSummary,
  ChainNodeStatus,
  ChainPiece,
  ChainRunStatus,
  ChainToolCall,
  ChapterAcceptance,
  CompileReport,
  EscalateFinding,
  FieldPatchEntry,
  GenerateFallbackEntry,
  ModelFallback,
  ModelRef,
  PermissionMode,
  ResearchSuspension,
  RevisionIntent,
  SceneGraph,
  StorySyncOutcome,
  StoryTimeDriftWarning,
  ThinkingControl,
  WorldPatchAxis,
  WorldPatchInput,
  WorldSliceInput,
  WorldSubjectInput,
} from "@tessary/shared-contracts";
import type { GenerateFunction } from "./model-call";
import type { TaskSlotResolver } from "./production-functions";
import type { EmitChainEvent } from "./tool";

/** Where a run may stop for the author. "verdict" means "final". */
export type CheckpointStage = "brief" | "draft" | "revision-guard" | "final" | "verdict";

/** A run of the chapter chain. The engine goes on changing the record that it handed out. */
/**
 * The artifact that names a run through all its pauses: what the author decides on one run never reaches another.
 */
export const CHAIN_ID_KEY = "chain_id";

export interface RunSnapshot {
  /** New for every call of the engine, a resumed run included. */
  runId: string;
  status: ChainRunStatus;
  /** The node at work, or where the run paused. */
  currentNodeId: string | null;
  projectPath: string;
  /** In the order of their completion. */
  completedNodes: string[];
  /** Still to run. An earlier lap may have completed some of them before. */
  pendingNodes: string[];
  artifacts: Record<string, unknown>;
  errors: string[];
  /** Laps of the self-review loop. */
  revisionCount?: number;
  /** The run stopped because it could not decide by itself. */
  escalatePause?: boolean;
}

export interface NodeResult {
  stateKey: string;
  artifact: unknown;
}

export interface NodeContract {
  /** In kebab-case, ending in "-node" or "-agent". */
  nodeId: string;
  displayName: string;
  inputSchemaName: string;
  outputSchemaName: string;
  requiredArtifactKeys: readonly string[];
  /** What the node may write, its main key first. */
  producedArtifactKeys: readonly string[];
  sideEffects: readonly ("persist_artifact" | "apply_patch" | "call_model" | "write_project")[];
}

export interface ChainNode {
  contract: NodeContract;
  run(input: { requirement: string; run: RunSnapshot }): Promise<NodeResult>;
}

export interface ChainNodeDef {
  id: string;
  node: ChainNode;
  checkpointStage?: CheckpointStage;
}

/** The nodes from `from` to `through` run again while the verdict of the last one says so. */
export interface ChainLoop {
  from: string;
  through: string;
  /** How often the run may go back. */
  cap: number;
}

export interface CheckpointDecision {
  action: "continue" | "pause";
}

export interface CheckpointPolicy {
  pauseStages: readonly CheckpointStage[];
  /** Who decides what the run could not: an adjudicator, or the author. */
  escalateMode: "auto-trust" | "ask";
}

export type AcceptResult = ChapterAcceptance | { skipReason: AcceptSkipReason };
export type OnAccept = (run: RunSnapshot, context: { nowISO: string }) => AcceptResult;

export interface RunChainOptions {
  chain: readonly ChainNodeDef[];
  initialArtifacts: Readonly<Record<string, unknown>>;
  /** Handed to every node; the episode id in chapter runs. */
  requirement: string;
  loops?: readonly ChainLoop[];
  resumedCompletedNodes?: readonly string[];
  onCheckpoint?: (stage: CheckpointStage, run: RunSnapshot) => Promise<CheckpointDecision | undefined>;
  /** The record tells by now which nodes are still to run. */
  onNodeBegin?: (run: RunSnapshot) => void;
  onNodeDone?: (nodeId: string, status: ChainNodeStatus) => void;
  onNodeBlocked?: (nodeId: string, message: string) => void;
  onVerdictOverwritten?: (nodeId: string, run: RunSnapshot, result: NodeResult) => void;
  onAccept?: OnAccept;
  nowISO?: string;
}

export interface ChainNodeCallbacks {
  onNodeDelta?: (piece: ChainPiece) => void;
  onModelFallback?: (notice: ModelFallback & { nodeId: string; role: string }) => void;
  onNodeArtifact?: (artifact: ChainNodeArtifact) => void;
  onChainToolCall?: (call: ChainToolCall) => void;
}

export interface ChapterChainSetting extends ChainNodeCallbacks {
  generate: GenerateFunction;
  resolveSlot?: TaskSlotResolver;
  /** The chain's own child session. */
  session: AgentSession;
  signal?: AbortSignal;
}

/** How the nodes of one kind of work call their model. */
export interface ChainModelDependencies {
  generate: GenerateFunction;
  modelRef?: ModelRef;
  thinking?: ThinkingControl;
  fallbacks?: readonly GenerateFallbackEntry[];
  taskType?: string;
  /** Of the model that the author gave to this work. */
  contextWindowTokens?: number;
  signal?: AbortSignal;
}

export interface ExtractionSegmentSetting {
  llmDeps: ChainModelDependencies;
  writeWorldEvents: WriteWorldEvents;
  projectPath: string;
  onNodeDelta?: ChainNodeCallbacks["onNodeDelta"];
}

export interface WorldEventsRequest {
  slice: WorldSliceInput;
  patches: WorldPatchInput[];
  subjects: WorldSubjectInput[];
}

/** Writes one world slice. It throws when the slice was not written, whatever the reason. */
export type WriteWorldEvents = (request: WorldEventsRequest) => Promise<void>;

export interface WorldBackfillInput {
  episodes: readonly { episodeId: string; prose: string }[];
  sceneGraph?: SceneGraph;
  episodeOutlines?: unknown;
  assetCards?: unknown;
  /** Where the extractors look up what is known already. */
  projectPath?: string;
}

export interface WorldBackfillResult {
  episodesProcessed: number;
  episodesWritten: number;
  totalWrites: number;
  totalPatches: number;
  totalSubjects: number;
  episodes: { episodeId: string; writes: number; skipped: boolean; reason?: string }[];
  writeErrors: { episodeId: string; sliceId: string; error: string }[];
  /** No readable reply came for them in at least one episode. */
  failedAxes?: WorldPatchAxis[];
}

/**
 * The chapter chain as the runtime calls it. The runtime drives a run, stores it and tells of it; what the nodes do and
 * how they follow each other is the chain's.
 */
export interface ChapterChain {
  createChapterChainNodes(setting: ChapterChainSetting): ChainNodeDef[];
  /** The part of the chain that reads an accepted chapter back into the story's ledgers. */
  buildExtractionSegment(setting: ExtractionSegmentSetting): ChainNodeDef[];
  /** Throws a `ChainAborted` when the signal fires. */
  runChain(
    options: RunChainOptions,
    context: { sessionContext: Pick<AgentSession, "id" | "projectPath">; signal: AbortSignal },
  ): Promise<RunSnapshot>;
  summarizeRunSnapshot(run: RunSnapshot, pauseHint?: { pausedStage?: CheckpointStage }): ChainRunSummary;
  deriveCheckpointPolicy(mode: PermissionMode): CheckpointPolicy | undefined;
  decideCheckpointPause(stage: CheckpointStage, run: RunSnapshot, policy?: CheckpointPolicy): CheckpointDecision;
  resolveCheckpointStage(chain: readonly ChainNodeDef[], nodeId: string | null): CheckpointStage | undefined;
  /** A copy of the artifacts with the author's text as the draft. */
  applyEditedDraft(artifacts: Readonly<Record<string, unknown>>, editedText: string): Record<string, unknown>;
  /** Characters that are not white space. */
  recountDraftWordCount(text: string): number;
  /** The name of the file written, if one was. */
  writeDraftCheckpointArchive(projectPath: string, episodeId: string, draftText: string): Promise<string | undefined>;
  chainNodeArtifactRoleOf(nodeId: string): string;
  blockedChainNodeArtifactLine(message: string): ChainNodeArtifactSummary;
  emitChainNodeArtifactFor(
    nodeId: string,
    run: RunSnapshot,
    result: NodeResult,
    emit: (artifact: ChainNodeArtifact) => void,
  ): void;
  /** Reads chapters that were written before there was any world state. */
  backfillWorldState(
    input: WorldBackfillInput,
    dependencies: ChainModelDependencies & { writeWorldEvents: WriteWorldEvents },
  ): Promise<WorldBackfillResult>;
}

/** The abort error of a run: its name is "AbortError", and it carries the run as far as it got. */
export interface ChainAborted extends Error {
  name: "AbortError";
  snapshot: RunSnapshot;
}

/** How a chapter run is started, resumed or redone. */
export interface ChainRunOptions {
  requirement?: string;
  /** Without it the run cannot be stopped from outside. */
  abort?: AbortSignal;
  onAccept?: OnAccept;
  /** For `onAccept`; the time of the call when absent. */
  nowISO?: string;
  /**
   * The text is final and nobody is asked about it: called before the ledgers read it. The run fails when this does, and
   * the text goes on waiting.
   */
  onTextAccepted?: (run: RunSnapshot) => Promise<unknown>;
  mode?: CheckpointPolicy;
  emitChainEvent?: EmitChainEvent;
  resume?: {
    fromSnapshot?: boolean;
    /** In place of the run that the session remembers. */
    run?: RunSnapshot;
    /** Runs the chain again from this node on. */
    redoFrom?: string;
    editedDraft?: string;
  };
  redo?: {
    nodeId: string;
    feedback?: string;
    revisionIntent?: RevisionIntent;
    guardOverride?: "force-accept";
    /** Further nodes that count as not done. */
    loopNodes?: readonly string[];
  };
}

/** The one chapter run that holds a project. */
export interface ActiveChapterRun {
  /** The session that started the run, and the only one that may go on with it. */
  sessionId: string;
  /** Otherwise it waits for the author. */
  isRunning: boolean;
}

/** What every caller of a chapter run is told. */
export interface ChainRunSummary extends StorySyncOutcome {
  status: ChainRunStatus;
  routeDecision?: { decision: string; reason: string; deviation?: true };
  reviewVerdict?: string;
  draftTitle?: string;
  draftWordCount?: number;
  draftText?: string;
  errors: string[];
  chapter_accept?: ChapterAcceptance;
  /** The accepted text lies in the chapter's file. */
  chapterPersisted?: true;
  /** The author has taken or refused the text while the run was still at work. */
  isSettled?: true;
  /** Where the archive holds the author's own text, which that of the run has replaced. */
  correctedDraft?: string;
  escalateFindings?: EscalateFinding[];
  escalatePause?: true;
  planEscalate?: PlanEscalation;
  planReviewSkipped?: true;
  storySync?: StorySyncProposal;
  arcEmergenceBeats?: ArcBeat[];
  archiveIssues?: ArchiveIssue[];
  driftWarnings?: StoryTimeDriftWarning[];
  compileReport?: CompileReport;
  lintUnresolved?: true;
  /** The text was accepted, but the ledgers were not brought up to it. */
  derivationStale?: true;
  pausedStage?: CheckpointStage;
  /** The same at every pause of a run. */
  chainId?: string;
  draftContent?: string;
  briefContent?: unknown;
  revisionGuard?: Record<string, unknown>;
  researchSuspension?: ResearchSuspension;
  reviewSummary?: { verdict: string; reasons: string[]; loopCount: number; capExhausted: boolean };
  lintReport?: string;
}

export interface PlanEscalation {
  verdict: "escalate";
  loopLabel: "plan";
  summary: string;
  findings: { dimension: string; severity: "hard" | "soft"; grounding: string; note: string }[];
}

/** Changes to the settings that a chapter suggests; nothing of it is applied yet. */
export interface StorySyncProposal {
  runId: string;
  chapterId: string;
  summary: string;
  patches: FieldPatchEntry[];
}

export interface BackfillResult {
  ok: boolean;
  /** Why the result is not plainly good. */
  reason?: string;
  episodesProcessed?: number;
  episodesWritten?: number;
  totalPatches?: number;
  summariesMaterialized?: number;
  summaryFailed?: { episodeId: string; error: string }[];
  /** The backfill did not cover everything. */
  degraded?: true;
}

export interface ReExtractResult extends StorySyncOutcome {
  ok: boolean;
  reason?: string;
  chapterId?: string;
  episodeId?: string;
  wordCount?: number;
  stats?: ReExtractStats;
  errors?: string[];
  storySync?: StorySyncProposal;
}

export interface ReExtractStats {
  worldWrites: number;
  worldPatches: number;
  worldWriteErrors: number;
  promiseGaps: number;
  promiseActions: number;
  arcBeats: number;
  driftWarnings: number;
  emotionDegraded?: true;
}
