/*
 * Builds two tool handlers around the arc_registry field: one applies a list of actions to it, the
 * other answers filtered queries on its beats. Both rest on one description, arcUpdates, which
 * actionListTool turns into the update tool and consultField takes to read the stored value. A
 * query runs the stored beats through the current episode outline, the filters and a sort, then
 * cuts them to a window of the latest.
 */
import {
  ARC_QUERY_BEAT_WINDOW,
  type ArcLedgerAction,
  applyArcLedgerActions,
  arcLedgerActionSchema,
  arcRegistrySchema,
  queryArcRequestSchema,
} from "@tessary/shared-contracts";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { refusal, refuseParameters } from "../../workspace/tool-calls/tool-replies";
import { type ActionListTool, actionListTool } from "../field-updates/action-list-tool";
import type { ProjectedFieldNeeds } from "../field-updates/projected-field";
import { consultField } from "../field-updates/stored-field";
import { filterLabel } from "./filter-label";

const arcUpdates: ActionListTool<"arc_registry", ArcLedgerAction> = {
  toolId: "arc_ledger_update",
  field: "arc_registry",
  label: "弧节拍",
  labelWithin: "弧节拍台账",
  editReason: "弧节拍登记（arc-emergence 写时声明，自动落盘非人决策）",
  actionSchema: arcLedgerActionSchema,
  valueSchema: arcRegistrySchema,
  operations:
    "add_beat（beat 必填：episodeId + episodeIndex + arcRef + arcKind[volume|line|growth] + action[advance|close]；close 节拍须带正文引证；note 可选）/ remove_beat（beatId）",
  invalidValue: {
    name: "台账",
    hint: "节拍须完整（episodeId + episodeIndex + arcRef + arcKind + action；close 节拍须带正文引证）。",
  },
  apply: applyArcLedgerActions,
  // The answer for a list already written to the project. The one under ready is for a list that
  // still waits for confirmation in the patch panel, so it makes no claim of applied.
  applied: ({ value: { beats } }) => ({
    output: `弧节拍已生效（共 ${beats.length} 条，已写入项目设定）。`,
    metadata: { ok: true, applied: true, beatCount: beats.length },
  }),
  ready: ({ value: { beats } }) => ({
    output: `弧节拍更新已备好：调整后共 ${beats.length} 条。请在补丁面板审阅——确认后写入项目设定。`,
  }),
  failureHint: "涌现登记的操作已产出但未落盘（链继续）。",
};

/** Which chapter moved which arc of the story. */
export function createArcTools(needs: ProjectedFieldNeeds): [toolId: string, handler: ToolHandler][] {
  const toolId = "query_arc";
  const query = checkedHandler(
    queryArcRequestSchema,
    async (filters, { projectDir }) => {
      const reading = await consultField(needs, projectDir, arcUpdates);
      if (reading.state === "corrupt") return refusal(toolId, `弧节拍台账无法读取：${reading.reason}`, "unreadable");
      const { episodeId, arcRef } = filters;
      // Without an outline this is an empty map, and the filter below then lets all beats through
      // with their stored index. With e2 at 0 and e0 at 1, a beat of e1 is dropped and one of e0
      // moves from 0 to 1.
      const indexes = new Map(reading.document.episode_outlines?.map(({ id, index }) => [id, index]));
      // The index must be replaced before the sort, or the window would follow the places that
      // episodes had when their beats were stored.
      const matching = reading.value.beats
        // Episodes move after their chapters were read, and some leave the outline.
        .filter((beat) => indexes.size === 0 || indexes.has(beat.episodeId))
        .map((beat) => ({ ...beat, episodeIndex: indexes.get(beat.episodeId) ?? beat.episodeIndex }))
        .filter((beat) => (!episodeId || beat.episodeId === episodeId) && (!arcRef || beat.arcRef === arcRef))
        .sort((one, other) => one.episodeIndex - other.episodeIndex);
      // The sort is ascending, so a negative slice keeps the latest: with a window of 200, beats
      // at 0 to 249 leave 50 to 249.
      const beats = matching.slice(-ARC_QUERY_BEAT_WINDOW);
      const truncated = beats.length < matching.length;
      const metadata = { ok: true, beatCount: beats.length, beats, truncated };
      if (beats.length === 0) {
        // An empty label means that no filter was given, which picks the second message.
        const label = filterLabel(filters);
        const output = label
          ? `未找到匹配的弧节拍（filter: ${label}）。`
          : "项目尚未登记弧节拍（arc_registry 为空——写完一章后写手经 arc_ledger_update 声明推进/闭合）。";
        return { title: toolId, output, metadata };
      }
      const window = truncated ? `，最近 ${ARC_QUERY_BEAT_WINDOW} 条` : "";
      return {
        title: `${toolId} (${beats.length} beat(s)${window})`,
        output: JSON.stringify({ beats }, null, 2),
        metadata,
      };
    },
    refuseParameters(toolId, needs.log),
  );
  return [[toolId, query], actionListTool(needs, arcUpdates)];
}
