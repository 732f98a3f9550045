/*
 * Finds the batches that are still open and describes what is unsettled in them, for the tools
 * that start, check and end a batch. Runs come from the project's batch file; the landed chapters
 * and the world patches are looked up afresh, so the answers follow the project and not just the
 * stored run.
 */
import type { BatchRunState, SceneGraph, SceneWeightSignal } from "@tessary/shared-contracts";
import { isOwnedOrOrphan, loadBatchRuns, newestFirst } from "../batch-records/batch-file";
import { fetchWorldPatchesViaTool } from "../chapter-chain/story-reads/world-reads";
import type { ToolContext } from "../contracts/tool";
import type { BatchProject } from "./batch-project";
import { findLandedChapters } from "./scene-chapters";
import { assembleSceneWeightSignals } from "./scene-weight";

/** Those that have not ended, of every session, the newest first. An unreadable file has none. */
export function loadOpenBatches(projectPath: string): BatchRunState[] {
  // A missing result is treated as no runs, so callers always get a list.
  const runs = loadBatchRuns(projectPath) ?? [];
  return newestFirst(runs.filter(({ status }) => status === "running" || status === "paused"));
}

/** The newest that the calling session may go on with. */
export function findOwnOpenBatch(context: ToolContext): BatchRunState | undefined {
  // The list is sorted, so the first match is the newest.
  return loadOpenBatches(context.projectPath).find((batch) => isOwnedOrOrphan(batch, context));
}

/** Scenes that were passed over and not written since. */
export function openSuspensions({ suspendedSceneIds = [], doneSceneIds }: BatchRunState): string[] {
  return suspendedSceneIds.filter((id) => !doneSceneIds.includes(id));
}

/** The line about scenes whose text the author has not accepted yet. */
export async function waitingLines(
  projectPath: string,
  { waitingSceneIds = [], chapterMap }: BatchRunState,
  project: BatchProject | undefined,
): Promise<string[]> {
  // Scenes without a chapter are not looked up, and stay in the list below.
  const chapterIds = waitingSceneIds.flatMap((id) => chapterMap[id] ?? []);
  // The result uses the batch's own names, such as e1, and can be compared with chapterMap
  // directly. Without a project nothing counts as landed.
  const landed = project ? await findLandedChapters(projectPath, project, chapterIds) : new Set();
  const waiting = waitingSceneIds.filter((id) => !landed.has(chapterMap[id]));
  if (waiting.length === 0) return [];
  return [`其中 ${waiting.length} 场的正文已写好，作为章节候选等作者审阅，还没有落盘：${waiting.join(", ")}。`];
}

/**
 * Gathers what the weighing needs: the number of world patches for each subject, and the chapters
 * that exist.
 */
export async function weighScenes(
  projectPath: string,
  project: BatchProject & { sceneGraph: SceneGraph },
  sceneIds: readonly string[],
  chapterMap: BatchRunState["chapterMap"],
): Promise<SceneWeightSignal[]> {
  const worldStatePatchCounts = new Map<string, number>();
  for (const { subjectId } of (await fetchWorldPatchesViaTool(projectPath)) ?? []) {
    worldStatePatchCounts.set(subjectId, (worldStatePatchCounts.get(subjectId) ?? 0) + 1);
  }
  const written = new Set(project.novelChapters.map(({ id }) => id));
  // An episode name becomes its chapter id, e1 to c1; a scene whose chapter is not registered yet
  // drops out.
  const chapters = Object.entries(chapterMap)
    .map(([sceneId, name]) => [sceneId, project.chapterOf.get(name) ?? name])
    .filter(([, chapterId = ""]) => written.has(chapterId));
  return assembleSceneWeightSignals({ ...project, worldStatePatchCounts }, sceneIds, Object.fromEntries(chapters));
}
