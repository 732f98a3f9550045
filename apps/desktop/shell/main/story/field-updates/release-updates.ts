/*
 * Describes to the action list tool how edits of the information release plan are checked, applied
 * and reported. A list first passes refuseTakenIds, which compares it with the stored entries, and
 * is then applied action by action, each on the result of the one before.
 */
import {
  applyInfoReleaseActions,
  type InfoReleaseAction,
  type InfoReleaseMap,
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
  refuse: refuseTakenIds,
  /** What an update does not name stays as the author has planned it. */
  apply: (map, actions) =>
    actions.reduce((current, action) => {
      if (action.op !== "update_entry") return applyInfoReleaseActions(current, [action]);
      // The known entry is laid under the new one, so a key left out keeps its stored value, while
      // a key that is given replaces the old value whole, nested ones too. For an unknown id the
      // action's entry goes on as it is.
      const known = current.entries.find(({ id }) => id === action.entry.id);
      return applyInfoReleaseActions(current, [{ ...action, entry: { ...known, ...action.entry } }]);
    }, map),
  applied: ({ value: { entries } }) => ({
    output: `信息释放计划已生效（共 ${entries.length} 条，已写入项目设定）。`,
    metadata: { ok: true, applied: true, entryCount: entries.length },
  }),
  ready: ({ value: { entries } }) => ({
    output: `信息释放计划更新已备好：调整后共 ${entries.length} 条。请在补丁面板审阅——确认后写入项目设定。`,
  }),
  failureHint: "Director 的操作已产出但未落盘（链继续）。",
};

/** Models number what they add anew: the plan of another scene would be lost. */
function refuseTakenIds({ entries }: InfoReleaseMap, actions: readonly InfoReleaseAction[]): string | undefined {
  // The order in the list does not matter here: an id that is removed anywhere in it counts as
  // free.
  const removed = new Set(actions.flatMap((action) => (action.op === "remove_entry" ? action.entryId : [])));
  const taken = actions.flatMap((action) => {
    if (action.op !== "add_entry" || removed.has(action.entry.id)) return [];
    const other = entries.find(({ id }) => id === action.entry.id);
    // An add under a known id passes when it names the same scene; with "r1" stored for scene s1,
    // adding "r1" for s2 is refused.
    return other && other.sceneRef !== action.entry.sceneRef ? `"${other.id}"（场景 ${other.sceneRef}）` : [];
  });
  if (taken.length === 0) return undefined;
  return `这些 id 已经是别的场景的条目：${taken.join("、")}。请另选 id，整份重发；要改已有的条目，用 update_entry。`;
}
