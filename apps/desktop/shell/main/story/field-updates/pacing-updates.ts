/*
 * Describes edits of the pacing curve to the shared list tool. Unlike a plain hand-over to the
 * shared function, it completes each updated point from the current curve first, so a partial
 * update keeps what it leaves out.
 */
import {
  applyPacingCurveActions,
  type PacingCurveAction,
  pacingCurveActionSchema,
  pacingCurveSchema,
} from "@tessary/shared-contracts";
import type { ActionListTool } from "./action-list-tool";

export const pacingUpdates: ActionListTool<"pacing_curve", PacingCurveAction> = {
  toolId: "pacing_curve_update",
  field: "pacing_curve",
  label: "节奏曲线",
  editReason: "智能体增量编辑节奏曲线",
  actionSchema: pacingCurveActionSchema,
  valueSchema: pacingCurveSchema,
  emptyListHint: "add_point / update_point（point：refId + intensity 必填）/ remove_point（refId）",
  operations: "add_point/update_point（携带完整节奏点：refId + intensity 必填）/ remove_point（携带 refId）",
  invalidValue: { name: "曲线", hint: "add/update 须携带完整节奏点（refId + intensity 0-10 必填）。" },
  /** Whoever raises the tension of a chapter leaves the author's note on it alone. */
  apply: (curve, actions) =>
    actions.reduce((current, action) => {
      if (action.op !== "update_point") return applyPacingCurveActions(current, [action]);
      // Looks in the curve as edited so far, so a second update of e1 builds on the first: 7 with
      // a note, then 4 alone, gives 4 with the note. For an unknown refId the spread adds nothing.
      const known = current.points.find(({ refId }) => refId === action.point.refId);
      return applyPacingCurveActions(current, [{ ...action, point: { ...known, ...action.point } }]);
    }, curve),
  applied: ({ value, actions }) => ({
    output: `节奏曲线已生效（共 ${value.points.length} 个节奏点，已写入项目设定）。\n${actions.map(actionLine).join("\n")}`,
    metadata: {
      ok: true,
      applied: true,
      pointCount: value.points.length,
      summary: `节奏曲线 · ${actions.length} 项操作已生效（自动应用）`,
    },
  }),
  ready: ({ value }) => ({
    output: `节奏曲线更新已备好：调整后共 ${value.points.length} 个节奏点。请在补丁面板审阅——确认后写入项目设定。`,
  }),
};

/**
 * A removal has no point, only its refId.
 */
const actionLine = (action: PacingCurveAction) =>
  action.op === "remove_point" ? `- ${action.refId}` : `${action.op} ${action.point.refId}`;
