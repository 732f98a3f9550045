import {
  type BatchRunState,
  batchRunStateSchema,
  isFilledText,
  listOf,
  type ParticipationGear,
  recordOf,
} from "@tessary/shared-contracts";
import type { AgentMessage } from "../records";

const BATCH_META_TYPES = ["batch_started", "batch_status", "batch_ended"] as const;

/** What a batch tool says of the batch: a run of scenes that the leader writes in one go. */
export interface BatchToolMeta {
  kind: (typeof BATCH_META_TYPES)[number];
  batch: BatchRunState;
}

const known = new WeakMap<object, BatchToolMeta | undefined>();

/** Read once for each object, however often the conversation is looked through. */
export function parseBatchToolMetadata(metadata: unknown): BatchToolMeta | undefined {
  const record = recordOf(metadata);
  if (!record) return undefined;
  if (!known.has(record)) known.set(record, readBatchToolMetadata(record));
  return known.get(record);
}

function readBatchToolMetadata({ type, batch }: Record<string, unknown>): BatchToolMeta | undefined {
  const kind = BATCH_META_TYPES.find((one) => one === type);
  if (!kind) return undefined;
  const state = batchRunStateSchema.safeParse(batch);
  return state.success ? { kind, batch: state.data } : undefined;
}

export function latestBatchMeta(messages: readonly AgentMessage[]): BatchToolMeta | undefined {
  for (let at = messages.length - 1; at >= 0; at -= 1) {
    const { role, toolResults = [] } = messages[at] as AgentMessage;
    if (role !== "tool") continue;
    const meta = toolResults.map(({ metadata }) => parseBatchToolMetadata(metadata)).findLast(Boolean);
    if (meta) return meta;
  }
  return undefined;
}

/** None once the latest batch has ended. */
export function findActiveBatch(messages: readonly AgentMessage[]): BatchToolMeta | undefined {
  const latest = latestBatchMeta(messages);
  return latest?.batch.status === "running" || latest?.batch.status === "paused" ? latest : undefined;
}

export interface BatchProgress {
  done: number;
  total: number;
  gear: ParticipationGear;
  /** The next scene; missing when none is left. */
  currentSceneId?: string;
}

export function batchProgressFrom({ batch }: BatchToolMeta): BatchProgress {
  const { orderedSceneIds, doneSceneIds, gear } = batch;
  const currentSceneId = orderedSceneIds.find((id) => !doneSceneIds.includes(id));
  return { done: doneSceneIds.length, total: orderedSceneIds.length, gear, ...(currentSceneId && { currentSceneId }) };
}

/** What the author calls the scene. None for one that has left the plan. */
export function sceneNameIn(sceneGraph: unknown, sceneId: string | undefined): string | undefined {
  const scene = listOf(recordOf(sceneGraph)?.nodes)
    .map(recordOf)
    .find((node) => node && node.id === sceneId);
  return [scene?.title, scene?.summary, scene?.storyTimeLabel].find(isFilledText);
}
