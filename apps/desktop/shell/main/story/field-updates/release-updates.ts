import {
  applyInfoReleaseActions,
  type InfoReleaseAction,
  infoReleaseActionSchema,
  infoReleaseMapSchema,
} from "@tessary/shared-contracts";
import type { ActionListTool } from "./action-list-tool";

export const releaseUpdates: ActionListTool<"info_release_map", InfoReleaseAction> = {
  toolId: "info_release_map_update",
  field: "info_release_map",
  label: "信息释放计划",
  editReason: "Director 自动 authoring（6.3，非人决策）",
  actionSchema: infoReleaseActionSchema,
  valueSchema: infoReleaseMapSchema,
  operations: "add_entry/update_entry（携带完整条目：id + sceneRef 必填）/ remove_entry（携带 entryId）",
  invalidValue: { name: "计划", hint: "add/update 须携带完整条目（id + sceneRef 必填）。" },
  apply: applyInfoReleaseActions,
  applied: ({ value: { entries } }) => ({
    output: `信息释放计划已生效（共 ${entries.length} 条，已写入项目设定）。`,
    metadata: { ok: true, applied: true, entryCount: entries.length },
  }),
  ready: ({ value: { entries } }) => ({
    output: `信息释放计划更新已备好：调整后共 ${entries.length} 条。请在补丁面板审阅——确认后写入项目设定。`,
  }),
  failureHint: "Director 的操作已产出但未落盘（链继续）。",
};
