/*
 * Lets an agent register, supersede or drop story decisions. The handler reads the plan and tries
 * the actions on it; a failed trial ends the call with the reason. After that the same actions
 * either go back as a proposal for the author or are written at once under the project lock. Both
 * ways carry the actions and the force flag, and the list computed in the trial is not passed on.
 */
import {
  applyDecisionActions,
  errorMessage,
  findDanglingSuperseded,
  type StoryDecisionAction,
  storyDecisionsUpdateRequestSchema,
} from "@tessary/shared-contracts";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import { readPlan, type StoredFieldNeeds } from "./stored-field";

const toolId = "story_decisions_update";
const field = "story_decisions";

export interface DecisionUpdateNeeds extends StoredFieldNeeds {
  projectDocuments: StoredFieldNeeds["projectDocuments"] & Pick<ProjectDocuments, "applyFieldPatchesWithSkipped">;
}

/**
 * Decisions change by rules of their own (what the author decided stays), which hold at the moment of the write. So a
 * proposal carries the actions, not a new list.
 */
export function decisionUpdateTool(needs: DecisionUpdateNeeds): [toolId: string, handler: ToolHandler] {
  const { projectDocuments, log } = needs;
  const answer = (output: string, metadata?: ToolReply["metadata"]): ToolReply => ({
    title: toolId,
    output,
    ...(metadata && { metadata }),
  });
  // Only the first issue is named, with its path joined by dots, such as actions.0.decision.risk.
  const refuseRequest = ({ issues: [issue] }: { issues: { path: PropertyKey[]; message: string }[] }) =>
    refusal(
      toolId,
      `创作决策更新被拒：请求格式无效（${issue?.path.join(".") || "?"}：${issue?.message ?? "未知"}）。请提供 actions[]（register/supersede/drop）+ 可选 autoApply / force。decision 须带 id/summary/reason/risk（risk 必填：登记前想清楚风险）。`,
      "invalid_params",
    );

  const handler = checkedHandler(
    storyDecisionsUpdateRequestSchema,
    async ({ actions, autoApply, force }, { projectDir }) => {
      // Has to be awaited: readPlan gives its result synchronously, right after this.
      await projectDocuments.readAhead(projectDir);
      const document = readPlan(needs, projectDir, { field, label: "创作决策" });
      // A text instead of a document means that the plan could not be read. Going on without it
      // would try the actions against nothing.
      if (typeof document === "string") {
        return refusal(
          toolId,
          "创作决策更新被拒：项目设定文件无法读取（可能损坏或缺失），拒绝暂存决策编辑。请先检查并修复项目文件。",
          "unreadable",
        );
      }
      // One moment serves both the trial and the patch set, so their times agree.
      const nowISO = new Date().toISOString();
      // A trial without a write, also for proposals: the model learns of a refused action now, not
      // when the author confirms. Only the verdict, the error and the warnings are used.
      const tried = applyDecisionActions(document.novel?.story_decisions, actions, { nowISO, force });
      if (!tried.ok) {
        return answer(
          `创作决策更新被守卫拒绝：${tried.error}。请修正 actions（改 id / 走 supersede / 补 force）后重试。`,
          { ok: false, applied: false },
        );
      }
      const summary = `${actions.map(inShort).join(", ")}${force ? "（含 force：将越过 source:user 决策的作者权威保护）" : ""}`;
      // Force has to travel with the actions, since the rules are applied again at the write and
      // would otherwise refuse what passed here.
      const data = { actions, force };
      if (!autoApply) {
        return answer(
          `创作决策登记已备好（${summary}）。请在补丁面板审阅后落盘（确认时按最新盘上状态应用守卫）。${warningText(tried.warnings)}`,
          { type: "field_patch", field, action: "set", data, fieldVersion: 1 },
        );
      }

      const patch = { field, action: "set", data, fieldVersion: 0, generatedBy: toolId } as const;
      const patchSet = { runId: `story-decisions-${Date.now()}`, createdAt: nowISO, patches: [patch] };
      try {
        // The lock covers the write alone. The stored decisions may have changed since the trial,
        // which is why the patch holds actions and not the list worked out above.
        const { applied } = await withProjectLock(projectDir, () =>
          projectDocuments.applyFieldPatchesWithSkipped(projectDir, patchSet),
        );
        // Taken from the document that the write returned, not from the trial, so the warnings fit
        // what is stored by then. A decision d1 superseded by an absent d2 appears as "d1->d2 悬空".
        const warnings = findDanglingSuperseded(applied.novel?.story_decisions ?? []);
        const dangling = warnings.map(({ id, supersededBy }) => `${id}->${supersededBy} 悬空`);
        return answer(`创作决策已登记并落盘（${summary}；source 由 decision.source 标注）。${warningText(dangling)}`, {
          ok: true,
          applied: true,
          actionCount: actions.length,
          warnings,
        });
      } catch (error) {
        // A failure becomes a reply with its reason, so the model can react to it, and the log
        // keeps the folder as well.
        const err = errorMessage(error);
        log.warn({ err, projectDir }, `[${field}] autoApply landing failed`);
        return answer(`创作决策自动落盘失败：${err}。未做任何改动。`, { ok: false, applied: false });
      }
    },
    refuseRequest,
  );
  return [toolId, handler];
}

const warningText = (warnings: readonly string[]) => (warnings.length > 0 ? ` 警告：${warnings.join("；")}。` : "");

/**
 * One action becomes a few words with its ids, for example "supersede d1->d2", where d2 is the new
 * decision.
 */
function inShort(action: StoryDecisionAction): string {
  switch (action.op) {
    case "register":
      return `register ${action.decision.id}`;
    case "supersede":
      return `supersede ${action.oldId}->${action.decision.id}`;
    case "drop":
      return `drop ${action.id}`;
  }
}
