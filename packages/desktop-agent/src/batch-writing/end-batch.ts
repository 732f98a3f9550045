/*
 * Ends the calling session's open batch as done or aborted, stores it and tells the leader what
 * remains. The run is saved first, then the message stamp is turned into a report or cleared, and
 * last the summary is put together from the stored lists. Scenes that wait or were suspended are
 * named in either case.
 */
import { type BatchRunState, recordOf } from "@tessary/shared-contracts";
import { z } from "zod";
import { upsertBatchRun } from "../batch-records/batch-file";
import { clearActiveBatchStamp, markBatchStampReport } from "../batch-records/message-stamp";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { defineTool } from "../tools/define-tool";
import { loadBatchProjectInput } from "./batch-project";
import { findOwnOpenBatch, openSuspensions, waitingLines } from "./open-batches";

const title = "end_batch";

/** Models also say it in other words, and a batch that has ended cannot be ended again. */
const MEANS_DONE = /^(?:done|completed?|finished|(?:已|全部)?完成)$/i;

export const endBatchTool = defineTool({
  id: title,
  class: "read",
  description: `收口批量（到锚点 / 全部完成，或作者中止）。到了锚点、或全部场写完，传 outcome="done"；作者说不写了，传 "aborted"。不收口，就不能开下一批。
done 之后，你在同一轮里写的总览消息会标成这一批的收尾报告，页面把它显示成报告卡，所以收完口就接着写总览，不要留到下一轮。
收尾协议见系统提示词的批量段：present_result、L0 全景、待验收项；有 stale 字段时，引导作者用 diagnose_impacts。`,
  parameters: z.object({
    outcome: z.enum(["done", "aborted"]).describe("done=到锚点/全部完成收口；aborted=作者中止放弃"),
  }),
  /** Whatever the outcome is called, the batch ends. A call that names none was cut off, and may have meant "done". */
  async execute(given, context: ToolContext): Promise<ToolResult> {
    // Read loosely and not by the schema, so that a word outside the enum still ends the batch.
    const { outcome } = recordOf(given) ?? {};
    if (outcome === undefined) return { title, output: 'Error: outcome is missing ("done" or "aborted")' };
    const open = findOwnOpenBatch(context);
    if (!open) return { title, output: "当前无活跃批量可收口。", metadata: { ok: false } };
    const { projectPath, sessionId } = context;
    // " Completed " counts as done after trimming; "enough", or a value that is no string, aborts.
    const isDone = typeof outcome === "string" && MEANS_DONE.test(outcome.trim());
    // A copy under the same batchId, with the lists of scenes untouched: an aborted batch keeps
    // its progress.
    const batch: BatchRunState = { ...open, status: isDone ? "done" : "aborted", updatedAt: Date.now() };
    upsertBatchRun(projectPath, batch);
    // The stamp outlives a finished batch so that the overview message written next gets tagged as
    // its report.
    if (isDone) markBatchStampReport(projectPath, batch.batchId, sessionId);
    else clearActiveBatchStamp(projectPath);

    const { batchId, doneSceneIds, orderedSceneIds, waitingSceneIds = [] } = batch;
    const progress = `（batchId=${batchId}，完成 ${doneSceneIds.length}/${orderedSceneIds.length} 场）。`;
    const suspended = openSuspensions(batch);
    // The project is needed only to see which waiting scenes have landed meanwhile, so it is not
    // read without any.
    const project = waitingSceneIds.length > 0 ? await loadBatchProjectInput(projectPath) : undefined;
    return {
      title: `end_batch: ${batchId}`,
      output: [
        `${isDone ? "批量已收口（done）" : "批量已中止（aborted）"}${progress}`,
        ...(await waitingLines(projectPath, batch, project)),
        ...(suspended.length > 0
          ? [
              `其中 ${suspended.length} 场挂起未写（出发核查矛盾/超限，等待作者决断后重写该章）：${suspended.join(", ")}。`,
            ]
          : []),
        ...(isDone
          ? [
              "接下来按收尾协议执行：present_result 收尾 + L0 全景（各章 verdict 一行式）+ 待验收项清单 + 若批量写作产生了 stale 字段，引导作者调 diagnose_impacts。",
            ]
          : []),
      ].join("\n"),
      metadata: { type: "batch_ended", batch },
    };
  },
});
