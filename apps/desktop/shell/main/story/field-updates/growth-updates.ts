/*
 * Describes edits of the characters' growth arcs to the shared list tool: the schemas, the
 * function that applies the actions, and the replies for a written and for a prepared change.
 */
import {
  applyGrowthCurveActions,
  type GrowthCurveAction,
  growthCurveActionSchema,
  growthCurveFieldSchema,
} from "@tessary/shared-contracts";
import type { ActionListTool } from "./action-list-tool";

export const growthUpdates: ActionListTool<"growth_curve", GrowthCurveAction> = {
  toolId: "growth_curve_update",
  field: "growth_curve",
  label: "角色成长弧",
  editReason: "智能体增量编辑角色成长弧",
  actionSchema: growthCurveActionSchema,
  valueSchema: growthCurveFieldSchema,
  emptyListHint:
    "add_curve（curve：character_id + start_state 必填，wound_or_lack/desire/need/turning_points/end_state 可选）/ update_curve（character_id + patch）/ remove_curve（character_id）",
  operations:
    "add_curve（curve：character_id + start_state 必填）/ update_curve（character_id + patch）/ remove_curve（character_id）",
  invalidValue: { name: "曲线", hint: "add_curve 须带 character_id + start_state；patch 须能合并进合法曲线。" },
  apply: applyGrowthCurveActions,
  // The two counts differ in kind, operations asked for and arcs left afterwards: four operations
  // may leave one arc.
  applied: ({ value, actions }) => ({
    output: `角色成长弧已生效（${actions.length} 项操作 → 调整后共 ${value.length} 条弧，已写入项目设定）。\n${actions.map(actionLine).join("\n")}`,
    metadata: {
      ok: true,
      applied: true,
      actionCount: actions.length,
      curveCount: value.length,
      summary: `角色成长弧 · ${actions.length} 项操作已生效（自动应用）`,
    },
  }),
  ready: ({ value }) => ({
    output: `角色成长弧更新已备好：调整后共 ${value.length} 条弧。请在补丁面板审阅——确认后写入项目设定。`,
  }),
};

/**
 * Tells what was asked for, not what changed, so a patch for an unknown character gets a line as
 * well.
 */
function actionLine(action: GrowthCurveAction): string {
  switch (action.op) {
    case "add_curve":
      // With || an empty desire is shown as unset, just like a missing one.
      return `+ 弧 ${action.curve.character_id}（${action.curve.desire || "desire 未设"}）`;
    case "update_curve":
      return `~ 弧 ${action.character_id}（${Object.keys(action.patch).join(", ") || "无字段"}）`;
    case "remove_curve":
      return `- 弧 ${action.character_id}`;
  }
}
