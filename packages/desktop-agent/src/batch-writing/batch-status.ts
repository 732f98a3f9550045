/*
 * Reports how far a session's open batch has come and sets a paused one running again. The stored
 * batch is compared with the chapters on disk, written back if that changed anything, and stamped
 * for the calling session; only then is the answer put together. The text tells the model what to
 * do next, while the metadata carries the same state as data.
 */
import type { BatchRunState } from "@tessary/shared-contracts";
import { z } from "zod";
import { upsertBatchRun } from "../batch-records/batch-file";
import { setActiveBatchStamp } from "../batch-records/message-stamp";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { batchProtocol } from "../leader-context/snapshot-sections/batch-protocol";
import { getSession } from "../sessions/session-store";
import { defineTool } from "../tools/define-tool";
import { type BatchProject, loadBatchProjectInput } from "./batch-project";
import { findOwnOpenBatch, loadOpenBatches, openSuspensions, waitingLines, weighScenes } from "./open-batches";
import { findLandedChapters } from "./scene-chapters";
import { formatSignalDigest } from "./scene-weight";

const title = "batch_status";

/** How far the batch has come, by the chapters that have prose. It is also how a batch goes on after a pause. */
export const batchStatusTool = defineTool({
  id: title,
  class: "read",
  description:
    "查询/恢复批量状态：读 .brimel/batches.json 活跃批量 + 与 project state 对账（章正文已落盘的场标记完成）+ 刷新剩余场权重信号卡。崩溃/abort/咨询后说「继续」时先调本工具重导进度再续跑（paused → running）。",
  parameters: z.object({}),
  async execute(_parameters, context: ToolContext): Promise<ToolResult> {
    const open = findOwnOpenBatch(context);
    if (!open) return { title, output: noBatch(context) };
    const { projectPath, sessionId } = context;
    const project = await loadBatchProjectInput(projectPath);
    // Without the project nothing can be compared, so the counts come from the batch file alone,
    // and neither the record nor the stamp is touched.
    if (!project) {
      const progress = `${open.doneSceneIds.length}/${open.orderedSceneIds.length} 场`;
      const output = `project.yaml 不可读（${projectPath}），无法对账；批量状态：${progress}（disk 记录，未对账）。`;
      return { title, output, metadata: { ok: false } };
    }
    const newlyDone = await findNewlyDone(projectPath, open, project);
    // A paused batch becomes running even when no scene was newly finished. Otherwise the same
    // object is kept, and the identity check on the next line then spares the write.
    const batch = newlyDone.length > 0 || open.status === "paused" ? reconciled(open, newlyDone) : open;
    // This throws when the batch file cannot be used, and then no stamp is set either.
    if (batch !== open) upsertBatchRun(projectPath, batch);
    // A session that finds a batch left behind takes it over here.
    setActiveBatchStamp(projectPath, batch.batchId, sessionId);
    return describe(context, project, batch, newlyDone);
  },
});

function noBatch({ projectPath }: ToolContext): string {
  // Only a running batch elsewhere is mentioned; a paused one gets the general answer.
  const elsewhere = loadOpenBatches(projectPath).find(({ status }) => status === "running");
  return elsewhere
    ? `本会话无活跃批量；有批量正在其他会话进行（batchId=${elsewhere.batchId}）——到该会话操作。`
    : "当前无活跃批量（无 running/paused 记录）。要开新批量用 start_batch。";
}

/**
 * Completion is judged by chapter: if s2 and s3 both map to one chapter, both count as done once
 * it has landed. Scenes already marked done are not looked at again, so they stay done.
 */
async function findNewlyDone(projectPath: string, batch: BatchRunState, project: BatchProject): Promise<string[]> {
  const { orderedSceneIds, doneSceneIds, chapterMap } = batch;
  const undone = orderedSceneIds.filter((id) => !doneSceneIds.includes(id));
  const chapterIds = undone.flatMap((id) => chapterMap[id] ?? []);
  const landed = await findLandedChapters(projectPath, project, chapterIds);
  return undone.filter((id) => landed.has(chapterMap[id] ?? ""));
}

/**
 * The done list follows the batch's own order, without duplicates: with s1, s2, s3 ordered, s3
 * done and s1 new, it becomes s1, s3. The given batch is left unchanged, which lets the caller
 * tell the two apart.
 */
function reconciled(batch: BatchRunState, newlyDone: readonly string[]): BatchRunState {
  const done = new Set([...batch.doneSceneIds, ...newlyDone]);
  const doneSceneIds = batch.orderedSceneIds.filter((id) => done.has(id));
  return { ...batch, doneSceneIds, status: "running", updatedAt: Date.now() };
}

async function describe(
  context: ToolContext,
  project: BatchProject,
  batch: BatchRunState,
  newlyDone: readonly string[],
): Promise<ToolResult> {
  const { projectPath } = context;
  const { batchId, gear, orderedSceneIds, doneSceneIds, chapterMap } = batch;
  const { sceneGraph } = project;
  const suspended = openSuspensions(batch);
  // Suspended scenes are neither done nor remaining. They get their own lines, and the next write
  // should not simply pick them up.
  const remaining = orderedSceneIds.filter((id) => !doneSceneIds.includes(id) && !suspended.includes(id));
  // Without a scene graph there is nothing to weigh: the remaining scenes are still counted, but
  // no signal lines follow.
  const signals =
    sceneGraph && remaining.length > 0
      ? await weighScenes(projectPath, { ...project, sceneGraph }, remaining, chapterMap)
      : [];
  const confirmed = newlyDone.length > 0 ? `（对账新确认 ${newlyDone.length} 场：${newlyDone.join(", ")}）` : "";
  // A suspended scene keeps the batch open, so the call to end it appears only when both lists are
  // empty.
  const isAllDone = remaining.length === 0 && suspended.length === 0;
  return {
    title: `batch_status: ${batchId}`,
    output: [
      `批量状态（batchId=${batchId}，启动档位=${gear}${liveGearSuffix(context, gear)}）：${doneSceneIds.length}/${orderedSceneIds.length} 场已完成${confirmed}。`,
      ...(await waitingLines(projectPath, batch, project)),
      ...(isAllDone
        ? [
            '全部场已完成——请调 end_batch({outcome:"done"}) 收口，然后按协议收尾（present_result + L0 全景 + 验收项 + stale 引导）。',
          ]
        : []),
      ...(remaining.length > 0
        ? [
            `剩余 ${remaining.length} 场：`,
            ...signals.map((signal) => formatSignalDigest(signal, project)),
            "续跑：逐场判轻重（重点场停下问 / 非重点调 write_chapter 带这一场的 episodeId）——协议见下。",
          ]
        : []),
      ...(suspended.length > 0
        ? [
            `挂起 ${suspended.length} 场（出发核查矛盾/超限被跳过，批量继续他章）：${suspended.join(", ")}——待作者决断（改任务卡/改设定/维持原案）后重调 write_chapter 重写该章。`,
          ]
        : []),
      ...batchProtocol({ session: getSession(context.sessionId) ?? {}, activeBatch: batch }),
    ].join("\n"),
    metadata: {
      type: "batch_status",
      batch,
      signals,
      ...(newlyDone.length > 0 && { newlyDoneSceneIds: newlyDone }),
    },
  };
}

/**
 * Empty when the session has no gear or the same one. The batch keeps the gear it was started
 * with, so a later switch shows up only here.
 */
function liveGearSuffix({ sessionId }: ToolContext, batchGear: BatchRunState["gear"]): string {
  const gear = getSession(sessionId)?.participationGear;
  return gear && gear !== batchGear ? `，会话当前档位=${gear}（已切档）` : "";
}
