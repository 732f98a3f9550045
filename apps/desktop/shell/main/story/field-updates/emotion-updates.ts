/*
 * Describes edits of the emotion curve to the shared list tool: the schemas for actions and
 * result, the function that turns one curve into the next, and the replies.
 */
import {
  applyEmotionCurveActions,
  type EmotionCurveAction,
  emotionCurveActionSchema,
  emotionCurveSchema,
} from "@tessary/shared-contracts";
import type { ActionListTool } from "./action-list-tool";

export const emotionUpdates: ActionListTool<"emotion_curve", EmotionCurveAction> = {
  toolId: "emotion_curve_update",
  field: "emotion_curve",
  label: "情绪目标弧",
  editReason: "Director 自动 authoring（5.2，非人决策）",
  actionSchema: emotionCurveActionSchema,
  valueSchema: emotionCurveSchema,
  operations: "add_point/update_point（携带完整目标点：refId 必填）/ remove_point（携带 refId）",
  invalidValue: { name: "曲线", hint: "add/update 须携带完整目标点（refId 必填）。" },
  apply: applyEmotionCurveActions,
  applied: ({ value: { points } }) => ({
    output: `情绪目标弧已生效（共 ${points.length} 个目标点，已写入项目设定）。`,
    metadata: { ok: true, applied: true, pointCount: points.length },
  }),
  // This reply is for a change that still awaits the author's confirmation, so it claims no write
  // and carries no metadata.
  ready: ({ value: { points } }) => ({
    output: `情绪目标弧更新已备好：调整后共 ${points.length} 个目标点。请在补丁面板审阅——确认后写入项目设定。`,
  }),
  failureHint: "Director 的操作已产出但未落盘（链继续）。",
};
