import {
  type AcceptBuilder,
  CHAIN_RUN_ACTIVE_ERROR_PREFIX,
  type ChainRunOptions,
  type ChainRunSummary,
  type CheckpointPolicy,
  type EmitChainEvent,
  type WorkflowRuntime,
} from "@tessary/desktop-agent";
import {
  CHAIN_RUN_SENTINEL_NODE_ID,
  type ChapterBrief,
  errorMessage,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRunLease } from "../agent/project-run-lease";

/** Work of its own in a project, without a leader. Pages know such holders by how their ids begin. */
export const CHAIN_RUN_LEASE_ID = "chain-run:tessary";

/** A chapter run as one request drives it, from its start or from a pause to its next end. */
export interface ChapterRun {
  runtime: WorkflowRuntime;
  /** The session that the run is filed under. */
  sessionId: string;
  projectPath: string;
  brief?: ChapterBrief;
  policy?: CheckpointPolicy;
  acceptance: AcceptBuilder;
  /** Has an accepted text land without asking the author. */
  landText?: ChainRunOptions["onTextAccepted"];
  emitChainEvent: EmitChainEvent;
  /** Fires when the project is deleted; from then on nothing is written. */
  stop: AbortSignal;
  /** The request's channel, for the log. */
  tag: string;
}

export function runChain(
  { runtime, sessionId, acceptance, landText, policy, emitChainEvent, stop }: ChapterRun,
  artifacts: Readonly<Record<string, unknown>>,
  options: Pick<ChainRunOptions, "resume" | "redo"> = {},
): Promise<ChainRunSummary> {
  return runtime.runChapterChain(sessionId, artifacts, {
    requirement: acceptance.place.episodeId,
    onAccept: acceptance.onAccept,
    onTextAccepted: landText,
    mode: policy,
    emitChainEvent,
    abort: stop,
    ...options,
  });
}

/** The pages tell by session and project whose run it is. */
export function makeChainEventSender(
  channels: Pick<DesktopChannels, "push">,
  sessionId: string,
  projectPath: string,
): EmitChainEvent {
  return (event) => channels.push("agent:stream-event", { ...event, sessionId, projectPath });
}

export function tellRunEnded(emit: EmitChainEvent, status: "aborted" | "error"): void {
  emit({ type: "chain-node-done", data: { nodeId: CHAIN_RUN_SENTINEL_NODE_ID, status } });
}

export interface RefusedRun {
  status: "error";
  errors: string[];
}

export const refuse = (...errors: string[]): RefusedRun => ({ status: "error", errors });

/** Undefined for a path that pages may name. */
export function pathRejection({ assertSafePath }: Pick<AllowedPaths, "assertSafePath">, path: string) {
  try {
    assertSafePath(path);
    return undefined;
  } catch (error) {
    return `projectPath rejected: ${errorMessage(error)}`;
  }
}

/** Pages read the holder out of these two. */
export const projectBusy = ({ sessionId, projectPath }: ProjectRunLease): string =>
  `project_run_active|heldBy=${sessionId}|project=${projectPath}`;
export const chapterRunBusy = (sessionId: string): string => `${CHAIN_RUN_ACTIVE_ERROR_PREFIX}|heldBy=${sessionId}`;

export interface ProjectLoadingNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  log: Logger;
}

export async function loadProjectForRun(
  { projectDocuments, log }: ProjectLoadingNeeds,
  projectPath: string,
): Promise<{ document: ProjectDocument } | { refusal: string }> {
  try {
    await projectDocuments.readAhead(projectPath);
    const document = projectDocuments.loadProject(projectPath);
    return document
      ? { document }
      : { refusal: `project.yaml at ${projectPath} could not be loaded (corrupt or missing)` };
  } catch (error) {
    log.error({ projectPath, err: error }, "chapter chain: loadProject failed");
    return { refusal: `loadProject failed: ${errorMessage(error)}` };
  }
}
