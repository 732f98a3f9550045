/*
 * Describes edits of the episode outlines to the shared list tool and adds the checks that need
 * the whole plan. A list of actions is first held against the stored episodes, and a clash of ids
 * or places refuses all of it with a text that tells the model how to go on. Otherwise the edited
 * outlines are reported, either as written or as ready to confirm. Both replies also name
 * references left pointing at nothing, which warn but do not block.
 */
import {
  applyEpisodeActions,
  type EpisodeAction,
  type EpisodeOutline,
  episodeActionSchema,
  episodeOutlinesSchema,
  formatIdList,
  groupByKey,
} from "@tessary/shared-contracts";
import type { ActionListTool, EditedField } from "./action-list-tool";
import {
  collectEpisodeRemovalReferences,
  type EpisodeRemovalWarning,
  formatEpisodeRemovalWarnings,
} from "./removal-references";

const UPDATE = "update_episode（episodeId + patch）";
const REMOVE = "remove_episode（episodeId）";

export const episodeUpdates: ActionListTool<"episode_outlines", EpisodeAction> = {
  toolId: "episode_outlines_update",
  field: "episode_outlines",
  label: "集纲",
  editReason: "智能体增量编辑集纲",
  actionSchema: episodeActionSchema,
  valueSchema: episodeOutlinesSchema,
  emptyListHint: `add_episode（episode：id + index + title 必填）/ ${UPDATE} / ${REMOVE}`,
  operations: `add_episode（episode：完整集，id + index + title 必填）/ ${UPDATE} / ${REMOVE}`,
  invalidValue: { name: "集纲", hint: "add 须携带完整集（id + index + title 必填），update 的 patch 须合法。" },
  // Ids come first: adding a second e1 at the place of the stored e1 breaks both rules, and the
  // message about the id is the one that helps.
  refuse: (stored, actions) => refuseTakenIds(stored, actions) ?? refuseTakenPlaces(stored, actions),
  apply: applyEpisodeActions,
  // The warnings go out twice, as text for the reader and as lists in the metadata; the lists are
  // there even when empty.
  applied(edited) {
    const { value, actions } = edited;
    const { text, warnings } = danglingReferences(edited);
    return {
      output: `集纲已生效（${actions.length} 项操作 → 调整后共 ${value.length} 集，已写入项目设定）。\n${actions.map(actionLine).join("\n")}${text}`,
      metadata: {
        ok: true,
        applied: true,
        actionCount: actions.length,
        episodeCount: value.length,
        ...warnings,
        summary: `集纲 · ${actions.length} 项操作已生效（自动应用）`,
      },
    };
  },
  ready(edited) {
    const { text, warnings } = danglingReferences(edited);
    return {
      output: `集纲更新已备好：调整后共 ${edited.value.length} 集。请在补丁面板审阅——确认后写入项目设定。${text}`,
      metadata: warnings,
    };
  },
};

/** An episode may take the id of one that the same list removes, but no id may be given twice. */
function refuseTakenIds(stored: readonly EpisodeOutline[], actions: readonly EpisodeAction[]): string | undefined {
  const added = actions.flatMap((action) => (action.op === "add_episode" ? [action.episode.id] : []));
  const kept = new Set(stored.map(({ id }) => id));
  // Removals count wherever they stand in the list, so only ids that outlive the whole batch can
  // clash.
  for (const action of actions) if (action.op === "remove_episode") kept.delete(action.episodeId);
  const taken = added.find((id) => kept.has(id));
  if (taken !== undefined) {
    return `add_episode 的 id "${taken}" 已存在。请改用 ${UPDATE}修改它、另选新 id，或先 ${REMOVE}——同一批次内的 remove_episode + add_episode 是合法的 id 替换序列。`;
  }
  // Finds the first id that occurs again further on; for e2, e3, e2 that is e2, with a count of 2.
  const repeated = added.find((id, at) => added.indexOf(id, at + 1) !== -1);
  if (repeated === undefined) return undefined;
  const count = added.filter((id) => id === repeated).length;
  return `同一批次内有 ${count} 条 add_episode 使用了同一 id "${repeated}"（未应用任何操作）。请只添加一次，后续改动用 ${UPDATE}。`;
}

/** Two episodes of one place would share a chapter, and neither could be written into its own. */
function refuseTakenPlaces(stored: readonly EpisodeOutline[], actions: readonly EpisodeAction[]): string | undefined {
  // Collects the episodes whose place this list sets. A patch without an index is not among them,
  // so places that were already shared in the stored outlines do not block an edit of, say, a
  // title.
  const placed = new Set(
    actions.flatMap((action) => {
      if (action.op === "add_episode") return action.episode.id;
      return action.op === "update_episode" && action.patch.index !== undefined ? action.episodeId : [];
    }),
  );
  // Places are judged on the outcome of the whole list, not step by step. Moving e1 from 1 to 2
  // and e2 from 2 to 3 while adding a new episode at 1 therefore passes.
  const edited = applyEpisodeActions(stored, actions);
  const shared = [...groupByKey(edited, ({ index }) => index).values()].filter(
    (episodes) => episodes.length > 1 && episodes.some(({ id }) => placed.has(id)),
  );
  if (shared.length === 0) return undefined;
  const named = shared.map(([first, ...others]) => {
    const titles = [first, ...others].map(({ id, title }) => `${id}「${title}」`);
    return `index ${first.index}：${titles.join("、")}`;
  });
  // The highest index after the edits, so the advice names a free place: with e1 and e5 both at 1,
  // it says 2.
  const last = edited.reduce((greatest, { index }) => Math.max(greatest, index), 0);
  return `一个 index 只能有一集（${formatIdList(named, 5, "处")}）。接着全书往后排，就从 ${last + 1} 编起；要插在中间，同一批里用 update_episode 把后面各集的 index 都加 1，集太多就请作者在结构页的章号上右键插入新章，再用 ${UPDATE}填写它。`;
}

interface PhaseWarning {
  episodeId: string;
  phaseRef: string;
}

/** What points at nothing after the edits. It refuses nothing: plans are written in any order. */
function danglingReferences({ value, actions, document, stored = [] }: EditedField<"episode_outlines", EpisodeAction>) {
  // Without an outline or phases the set is empty, and each phase_ref that is given counts as
  // dangling.
  const phaseIds = new Set(document.outline_v2?.phases?.map(({ id }) => id));
  const phaseWarnings = value.flatMap(({ id, phase_ref }): PhaseWarning[] =>
    phase_ref === undefined || phaseIds.has(phase_ref) ? [] : [{ episodeId: id, phaseRef: phase_ref }],
  );
  // A set, so that an episode removed twice is reported once. Ids that were never stored are
  // dropped below, while an episode that the same list adds back is still reported.
  const removed = new Set(actions.flatMap((action) => (action.op === "remove_episode" ? [action.episodeId] : [])));
  const episodeRemovalWarnings = [...removed]
    .filter((episodeId) => stored.some(({ id }) => id === episodeId))
    .map(
      (episodeId): EpisodeRemovalWarning => ({
        episodeId,
        references: collectEpisodeRemovalReferences(document, episodeId),
      }),
    )
    .filter(({ references }) => references.length > 0);
  return {
    text: formatPhaseWarnings(phaseWarnings) + formatEpisodeRemovalWarnings(episodeRemovalWarnings),
    warnings: { phaseWarnings, episodeRemovalWarnings },
  };
}

function formatPhaseWarnings(warnings: readonly PhaseWarning[]): string {
  if (warnings.length === 0) return "";
  const named = warnings.map(({ episodeId, phaseRef }) => `${episodeId}→"${phaseRef}"`);
  return `\n⚠ phase_ref 悬空警告（透传不拒，后续补挂）：${formatIdList(named, 5, "处")}。这些 phase_ref 不在 outline_v2.phases[].id 集合内——若大纲 phases 尚未建请先产大纲阶段，或用 update_episode 修正引用。`;
}

function actionLine(action: EpisodeAction): string {
  switch (action.op) {
    case "add_episode":
      return `+ 集 ${action.episode.id}（#${action.episode.index} ${action.episode.title}）`;
    case "update_episode":
      // An empty patch is listed too, marked as having no fields.
      return `~ 集 ${action.episodeId}（${Object.keys(action.patch).join(", ") || "无字段"}）`;
    case "remove_episode":
      return `- 集 ${action.episodeId}`;
  }
}
