import {
  BUILD_WORLD_SNAPSHOT_ATS_MAX,
  buildCognitionSnapshot,
  buildPresenceSignal,
  buildWorldStateSnapshot,
  type CognitionSnapshot,
  errorMessage,
  isRecord,
  listOf,
  type PresenceSignal,
  recordsIn,
  type WorldPatch,
  type WorldPatchAxis,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import { logger } from "../../runs/logger";
import { callTool } from "../../tools/call-tool";
import { toolRegistry } from "../../tools/tool-registry";

// What the nodes of a chapter run know of the story's world. They hold no database, so they ask the tools that agents
// ask. Nothing here throws: undefined means that nothing could be read, never that the world is empty.

/** Which patches to read; all of them without any. */
export interface WorldPatchFilter {
  /** Only the slices of this episode. */
  episodeId?: string;
  axes?: readonly WorldPatchAxis[];
  /** Only the last patch of each subject. */
  latestOnly?: boolean;
}

/** In the order of story time. A tool that does not know a filter answers more than was asked for. */
export async function fetchWorldPatchesViaTool(
  projectPath: string,
  filter: WorldPatchFilter = {},
): Promise<WorldPatch[] | undefined> {
  const { metadata } = await callTool(
    "query_world_slice",
    { withPatches: true, ...filter },
    { projectPath, warning: "fetchWorldPatchesViaTool: query_world_slice failed → no world patches" },
  );
  if (!Array.isArray(metadata?.slices)) return undefined;
  return recordsIn(metadata.slices).flatMap(({ patches }) => listOf(patches).filter(isWorldPatch));
}

/** Of whom to read, and before which chapter of the outline. */
export interface CastFilter {
  subjectIds?: readonly string[];
  /** Up to so many, those that changed last are told as well. */
  subjectCap?: number;
  before?: number;
}

/** Its metadata, when the tool says that it succeeded. */
export async function executeBuildWorldSnapshotTool(
  projectPath: string,
  parameters: { ats?: readonly number[]; at?: number; projection: "state" | "cognition" | "presence" } & CastFilter,
): Promise<Record<string, unknown> | undefined> {
  const { metadata } = await callTool("build_world_snapshot", parameters, {
    projectPath,
    warning: "executeBuildWorldSnapshotTool: build_world_snapshot failed → no snapshot",
  });
  if (!metadata || metadata.ok === true) return metadata;
  const reason = typeof metadata.reason === "string" ? metadata.reason : "unknown";
  logger.warn({ projectPath, reason }, "executeBuildWorldSnapshotTool: build_world_snapshot refused → no snapshot");
  return undefined;
}

/** The world at each of `ats`, in their order. */
export async function fetchWorldStateSnapshotsViaTool(
  projectPath: string,
  ats: readonly number[],
  cast: CastFilter = {},
): Promise<(WorldStateSnapshot | undefined)[] | undefined> {
  if (ats.length === 0) return [];
  if (!canBuildSnapshots()) {
    return foldPatches(projectPath, (patches) => ats.map((at) => filledSnapshot(buildWorldStateSnapshot(patches, at))));
  }
  const snapshots: (WorldStateSnapshot | undefined)[] = [];
  for (let from = 0; from < ats.length; from += BUILD_WORLD_SNAPSHOT_ATS_MAX) {
    const chunk = ats.slice(from, from + BUILD_WORLD_SNAPSHOT_ATS_MAX);
    const metadata = await executeBuildWorldSnapshotTool(projectPath, { ats: chunk, projection: "state", ...cast });
    if (!metadata) return undefined;
    const built = listOf(metadata.snapshots);
    snapshots.push(...chunk.map((_, position) => filledSnapshot(built[position])));
  }
  return snapshots;
}

export async function fetchCognitionSnapshotViaTool(
  projectPath: string,
  at?: number,
  cast: CastFilter = {},
): Promise<CognitionSnapshot | undefined> {
  if (!canBuildSnapshots()) return foldPatches(projectPath, buildCognitionSnapshot);
  const metadata = await executeBuildWorldSnapshotTool(projectPath, { at, projection: "cognition", ...cast });
  return isCognitionSnapshotShape(metadata?.snapshot) ? metadata.snapshot : undefined;
}

/** Never an empty list. */
export async function fetchPresenceSignalViaTool(projectPath: string): Promise<PresenceSignal[] | undefined> {
  const signals = canBuildSnapshots()
    ? (await executeBuildWorldSnapshotTool(projectPath, { projection: "presence" }))?.signals
    : await foldPatches(projectPath, buildPresenceSignal);
  const readable = listOf(signals).filter(isPresenceSignalShape);
  return readable.length > 0 ? readable : undefined;
}

/** The way without "build_world_snapshot": all patches are replayed in memory. */
async function foldPatches<View>(
  projectPath: string,
  fold: (patches: readonly WorldPatch[]) => View,
): Promise<View | undefined> {
  const patches = await fetchWorldPatchesViaTool(projectPath);
  if (!patches?.length) return undefined;
  try {
    return fold(patches);
  } catch (error) {
    logger.warn({ projectPath, err: errorMessage(error) }, "foldPatches: damaged world patches → no snapshot");
    return undefined;
  }
}

function canBuildSnapshots(): boolean {
  return toolRegistry.get("build_world_snapshot") !== undefined;
}

function filledSnapshot(snapshot: unknown): WorldStateSnapshot | undefined {
  return isWorldStateSnapshotShape(snapshot) && snapshot.subjects.length > 0 ? snapshot : undefined;
}

function isWorldPatch(patch: unknown): patch is WorldPatch {
  if (!isRecord(patch) || typeof patch.storyTime !== "number") return false;
  return [patch.subjectId, patch.path, patch.op, patch.axis, patch.source].every((text) => typeof text === "string");
}

export function isWorldStateSnapshotShape(snapshot: unknown): snapshot is WorldStateSnapshot {
  return isRecord(snapshot) && Array.isArray(snapshot.subjects);
}

export function isCognitionSnapshotShape(snapshot: unknown): snapshot is CognitionSnapshot {
  return isRecord(snapshot) && listOf(snapshot.characters).length > 0;
}

export function isPresenceSignalShape(signal: unknown): signal is PresenceSignal {
  if (!isRecord(signal) || typeof signal.storyTime !== "number") return false;
  const { characterSubjectId, factPath, evidenceSceneId, presenceSceneId } = signal;
  return [characterSubjectId, factPath, evidenceSceneId, presenceSceneId].every((text) => typeof text === "string");
}
