import type { AgentSession, ChapterBrief, PermissionMode } from "@tessary/shared-contracts";
import { chapterToWrite } from "@tessary/shared-contracts";
import type { AcceptBuilder } from "../chapter-runs/accept-builder";
import type { ChainRunOptions, ChainRunSummary, CheckpointPolicy } from "../contracts/chapter-chain";
import type { ToolContext } from "../contracts/tool";
import type { SkillExecutor } from "../contracts/workflow-runtime";
import type { ChapterProject } from "./chapter-project";

/** What a chapter's run starts from, by artifact key. */
export type ChainArtifacts = Record<string, unknown>;

/** One chapter that the leader has asked for. */
export interface ChapterCall {
  episodeId: string;
  /** As the leader named it; mostly it is found by the episode. */
  chapterId?: string;
  brief?: ChapterBrief;
  context: ToolContext;
  runtime: SkillExecutor;
  /** The leader's. */
  session?: AgentSession;
  mode: PermissionMode;
  policy?: CheckpointPolicy;
  project: ChapterProject;
  artifacts: ChainArtifacts;
  acceptance: AcceptBuilder;
}

/** A part of what the tool answers. */
export interface ReplySection {
  /** For the leader. */
  lines: string[];
  /** For the page. */
  metadata?: Record<string, unknown>;
}

/** From the head, unless the options say where to go on. */
export function runChain(
  { episodeId, context, runtime, policy, artifacts, acceptance }: ChapterCall,
  options: Pick<ChainRunOptions, "resume" | "redo"> = {},
): Promise<ChainRunSummary> {
  const { sessionId, abort, emitChainEvent } = context;
  return runtime.runChapterChain(sessionId, artifacts, {
    requirement: episodeId,
    abort,
    onAccept: acceptance.onAccept,
    mode: policy,
    ...(emitChainEvent && { emitChainEvent }),
    ...options,
  });
}

/** The chapter that the text belongs to, if there is one yet. */
export function chapterIdOf({ episodeId, acceptance }: ChapterCall): string | undefined {
  const { document, directChapterId } = acceptance.place;
  return chapterToWrite(document, episodeId, directChapterId).chapterId;
}
