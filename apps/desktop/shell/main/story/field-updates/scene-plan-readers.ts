/*
 * Answers what is planned for single scenes, from the release plan and from the emotion curve.
 * Both readers load the field without a lock, refuse when the document cannot be read, filter by
 * what was asked and pass the rest to answer, which orders it by scene and cuts it to length. A
 * field not yet planned is no error: it yields no plans and a text that says so.
 */
import type { SceneGraph } from "@tessary/shared-contracts";
import { z } from "zod";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds, refusal } from "../../workspace/tool-calls/tool-replies";
import { emotionUpdates } from "./emotion-updates";
import { byReadingOrder } from "./reading-order";
import { releaseUpdates } from "./release-updates";
import { consultField, type StoredFieldNeeds } from "./stored-field";

/** An empty text is no filter, and neither is anything that is no text. */
const filter = z.string().min(1).optional().catch(undefined);

/** The tools that tell what is planned for single scenes: what the reader learns there, and what is to be felt. */
export function createScenePlanReaders(needs: StoredFieldNeeds): [toolId: string, handler: ToolHandler][] {
  // Parameters that are no object at all become no filters, so the call reads the whole plan.
  const releaseFilters = z.object({ sceneId: filter, episodeId: filter }).catch({});
  const readReleases = checkedHandler(releaseFilters, async ({ sceneId, episodeId }, { projectDir }) => {
    const toolId = "info_release_map_read";
    const reading = await consultField(needs, projectDir, releaseUpdates);
    if (reading.state === "corrupt") return refusal(toolId, `信息释放计划无法读取：${reading.reason}`, "unreadable");
    // Given both filters, an entry must fit both; a filter that is missing lets everything
    // through.
    const entries = reading.value.entries.filter(
      (entry) => (!sceneId || entry.sceneRef === sceneId) && (!episodeId || entry.episodeId === episodeId),
    );
    // Names the filters in use, so that the model can tell a filter without matches from an empty
    // plan.
    const filters = [sceneId && `sceneId=${sceneId}`, episodeId && `episodeId=${episodeId}`].filter(Boolean);
    return answer(toolId, "entries", entries, {
      none:
        filters.length > 0
          ? `未找到匹配的信息释放计划条目（filter: ${filters.join(" / ")}）。`
          : "项目尚未填写信息释放计划（info_release_map 为空）。",
      narrowing: "可传 sceneId 或 episodeId 缩小范围。",
      sceneIdOf: ({ sceneRef }) => sceneRef,
      graph: reading.document.scene_graph,
    });
  });

  const readEmotions = checkedHandler(z.object({ sceneId: filter }).catch({}), async ({ sceneId }, { projectDir }) => {
    const toolId = "emotion_curve_read";
    const reading = await consultField(needs, projectDir, emotionUpdates);
    if (reading.state === "corrupt") return refusal(toolId, `情绪目标弧无法读取：${reading.reason}`, "unreadable");
    const points = reading.value.points.filter(({ refId }) => !sceneId || refId === sceneId);
    return answer(toolId, "points", points, {
      none: sceneId
        ? `未找到匹配的情绪目标点（sceneId=${sceneId}）。`
        : "项目尚未填写情绪目标弧（emotion_curve 为空）。",
      narrowing: "可传 sceneId 缩小范围。",
      sceneIdOf: ({ refId }) => refId,
      graph: reading.document.scene_graph,
    });
  });

  return [
    ["info_release_map_read", readReleases],
    ["emotion_curve_read", readEmotions],
  ];
}

interface PlanTexts<Plan> {
  none: string;
  narrowing: string;
  sceneIdOf(plan: Plan): string;
  graph: SceneGraph | undefined;
}

function answer<Plan>(
  toolId: string,
  member: string,
  plans: readonly Plan[],
  { none, narrowing, sceneIdOf, graph }: PlanTexts<Plan>,
): ToolReply {
  // The metadata has all matching plans in stored order, even where the text below is cut.
  const metadata = { ok: true, count: plans.length, [member]: plans };
  if (plans.length === 0) return { title: toolId, output: none, metadata };
  // The complete list is written in stored order too; a shortened one comes in reading order.
  const write = (kept: readonly Plan[]) =>
    JSON.stringify({ [member]: kept.length === plans.length ? plans : kept }, null, 2);
  // Sorted before the cut, because the end is what stays: plans of unknown scenes stand first and
  // are the first to go.
  const output = latestWithinBounds(byReadingOrder(plans, sceneIdOf, graph), write, narrowing);
  // The title gives the full count, so a shortened text can be recognised as such.
  return { title: `${toolId} (${plans.length})`, output, metadata };
}
