/*
 * Lists what is still open: results of background tasks to be fetched, and story decisions that
 * the author has not made. Both show a short list and mention the total when it is larger.
 */
import { renderBgDigestLine } from "../../background-tasks/digest-line";
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";
import { countLabel, listItems } from "./listing";

export function pendingResultSection({ bgPendingResults }: SessionState): string[] {
  if (!bgPendingResults) return [];
  const { top, total } = bgPendingResults;
  // Worded here and not by countLabel, because the list holds the oldest results and the rest can
  // be looked up with a tool.
  const count = total > top.length ? `（此处列最早 ${top.length} 条 / 共 ${total} 条；其余用 bg_tasks_status 查）` : "";
  return [
    paragraph`后台任务待领取（spawn_agent_bg 的已完成结果，纯代码盘点）${count}。
      先用 bg_task_result 带 taskId 取回结果，再用自己的话转告作者。领取过的不再列出。`,
    ...listItems(top.map(({ role, taskId, digest }) => `${role}（taskId: ${taskId}）：${renderBgDigestLine(digest)}`)),
  ];
}

export function openDecisionSection({ openDecisions: decisions, openDecisionsTotal }: SessionState): string[] {
  const check = "未决创作决策（novel.story_decisions open";
  // Unreadable decisions are reported, while an empty list is passed over without a word.
  if (!decisions) return [`${check}）：检查暂不可用（project.yaml 不可读），本轮不提供未决决策信息。`];
  if (decisions.length === 0) return [];
  const count = countLabel(decisions.length, openDecisionsTotal);
  return [
    paragraph`${check}，纯代码检测）：当前有以下未拍板的创作决策${count}——
      只有作者能拍板（每章的任务书都会提醒写手别当成事实）。话题相关，或作者搁置已久时，提出来，
      引导作者敲定一条（用同一 id 再 register，open → decided）或放弃它（drop）。`,
    ...listItems(
      decisions.map(({ id, summary, risk, relatedEpisodeId }) => {
        // A decision tied to no episode is shown as applying to the whole story.
        const scope = relatedEpisodeId ? `关联：${relatedEpisodeId}` : "全局";
        return `[${id}] ${summary}（风险：${risk}；${scope}）`;
      }),
    ),
  ];
}
