/*
 * Renders the outcome of the scene-graph check as text lines, keeping a check that could not run
 * apart from one that found nothing.
 */
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";
import { countLabel, listItems, REST_SURFACES_AFTER_REPAIR } from "./listing";

/** What is wrong with the scene graph. */
export function structureSection({
  structureIssues: issues,
  structureIssuesTotal,
  pipelineStage,
}: SessionState): string[] {
  const check = "结构健康度（当前 scene-graph 校验";
  // A project at its cold start has no graph to miss, so this has to come before the report that
  // the check is unavailable.
  if (!issues && pipelineStage?.facts.coldStart) return [];
  if (!issues) {
    const reason = "project.yaml 不可读 / 无 scene_graph / 数据异常";
    return [`${check}）：结构校验暂不可用（${reason}），本轮不提供结构议题。`];
  }
  if (issues.length === 0) return [`${check}，纯代码检测）：当前结构无已知问题（校验通过）。`];
  const count = countLabel(issues.length, structureIssuesTotal, REST_SURFACES_AFTER_REPAIR);
  return [
    paragraph`${check}，纯代码检测）：当前结构有以下问题${count}。
      话题相关时提出来（什么问题、往哪改），改不改由作者定。
      作者要在对话里修，就调 scene_graph_update 出有界动作补丁，作者审过才生效。`,
    ...listItems(
      issues.map(({ severity, message, targets, suggestion }) => {
        // Targets a and b give "a, b"; an empty list gives an empty text, which drops the whole
        // bracket below.
        const ids = targets.map(({ id }) => id).join(", ");
        return `[${severity}] ${message}${ids && `（涉及：${ids}）`}${suggestion ? `（建议：${suggestion}）` : ""}`;
      }),
    ),
  ];
}
