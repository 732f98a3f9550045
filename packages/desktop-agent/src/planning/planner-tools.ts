/*
 * Offers the leader two tools that hand work to a planner agent, one for the outline and scenes,
 * one for the episodes. plannerTool turns a Planner record into a tool definition, and
 * dispatchPlanner carries out the call: it checks that an agent can be asked, reads the project,
 * fills the prompt variables and returns the agent's words. A dispatch that fails comes back as a
 * refusal that carries the hint, so that the leader can go on in the conversation.
 */
import { limitedText } from "@tessary/shared-contracts";
import { z } from "zod";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext, ToolDefinition, ToolResult } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import type { StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import { buildStyleBrief, readStyleCardBody } from "../style-card/style-context";
import { defineTool } from "../tools/define-tool";
import { readProjectFor } from "../tools/read-project";
import { withParameters } from "../tools/with-parameters";
import { describeForEpisodePlanner, describeForStoryPlanner } from "./planner-materials";
import { refusal } from "./refusal";

const INTENT_MAX_CHARS = 8000;

interface Planner {
  /**
   * Also the title of the results and the prefix of the log lines.
   */
  toolId: string;
  role: string;
  /**
   * Becomes the tool's description, which toolFunction sends to the model with the request.
   */
  description: string;
  /** What the leader writes into the task. */
  intent: string;
  allowedTools: readonly ToolId[];
  /** How the leader gets on without the planner. */
  hint: string;
  /**
   * The keys have to match the variable names in the prompt file of the role.
   */
  describe(project: StoredProject, intent: string): Record<string, string>;
}

export const storyPlannerTool = plannerTool({
  toolId: "dispatch_story_planner",
  role: "story-planner-agent",
  description: `把已经和作者聊定的故事骨架交给大纲规划员。它产出完整的总纲草案（核心冲突、主要转折点、结局方向，以及分卷：每卷的目标、主要阻力、卷高潮、卷末钩子）和多线场景结构草案（叙事线、因果链、锚点场），交回来由你呈给作者阅读、采纳。
intent 写全聊定的一切：作者确认过的结构选型、主线走向、分几卷、核心人物、这次产出的范围（只产第一卷，还是全书）、作者的其他要求。规划员看不到对话，没写进去的它不知道；项目里已有的设定、大纲和场景由系统附上。
骨架没聊定（作者还没确认结构选型）就不要派发，继续在对话里共创。`,
  intent:
    "已和作者聊定的骨架与要求，写全：作者确认过的整体结构选型结论、主线、分几卷（卷=大纲阶段）、核心人物、本次产出范围（只产第一卷 / 全书全量）、作者特殊要求",
  allowedTools: ["outline_update", "scene_graph_update"],
  hint: "改在对话里直接用 outline_update / scene_graph_update 工具与作者共创大纲和场景结构",
  describe: describeForStoryPlanner,
});

export const episodePlannerTool = plannerTool({
  toolId: "dispatch_episode_planner",
  role: "episode-planner-agent",
  description: `把大纲交给分集规划员，产出集纲草案，交回来由你呈给作者阅读、采纳。集纲在大纲和正文之间，把故事一集一集排出来，一集约等于一章的情节单元：这一集为什么要有、梗概、核心事件、人物进展、情绪与张弛节拍、伏笔与回收、章末钩子，和成长曲线的转折对齐，挂在大纲的卷上。
intent 写作者对这次分集的要求：每卷多少集、侧重哪条线、节奏偏好、特殊约束。大纲、场景结构、三条曲线、设定卡和已有的集由系统附上，不用复述。一次约排二十集，更长的分几次派发，等作者采纳了上一批再派下一批。`,
  intent: "作者对这次分集的要求：如每卷大致集数、侧重哪条线、节奏偏好、特殊约束",
  allowedTools: ["episode_outlines_update", "query_mentions"],
  hint: "改在对话里直接用 episode_outlines_update 工具与作者共创集纲",
  describe: describeForEpisodePlanner,
});

function plannerTool(planner: Planner): ToolDefinition {
  // Trimmed before the minimum applies, so an intent of blanks is turned down and comes back as an
  // error text, not as a refusal.
  const parameters = z.object({
    intent: limitedText(INTENT_MAX_CHARS).trim().min(1).describe(planner.intent),
  });
  return defineTool({
    id: planner.toolId,
    class: "read",
    description: planner.description,
    parameters,
    execute: withParameters(
      parameters,
      ({ intent }, context: ToolContext) => dispatchPlanner(planner, intent, context),
      (error): ToolResult => ({ title: planner.toolId, output: `Error: ${z.prettifyError(error)}` }),
    ),
  });
}

/** The planner proposes its draft through its own tools; its words go back to the leader. */
async function dispatchPlanner(
  { toolId, role, allowedTools, hint, describe }: Planner,
  intent: string,
  context: ToolContext,
): Promise<ToolResult> {
  const { projectPath, skillExecutor } = context;
  const refuse = (reason: string, output: string) => refusal(toolId, reason, output);
  // Checked before the project is read, since without an executor there is nobody to prepare the
  // materials for.
  if (!skillExecutor) {
    logger.warn({ projectPath }, `${toolId}: no agent can be asked here`);
    return refuse("dispatch-unavailable", `规划员派发通道不可用（当前会话未注入子 agent 执行器）。可${hint}。`);
  }
  const project = await readProjectFor(toolId, projectPath);
  if (!project) {
    const output = `项目文件（project.yaml）读取失败，无法为规划员准备项目现状资料。可${hint}。`;
    return refuse("project-unreadable", output);
  }

  const styleCard = await readStyleCardBody(projectPath);
  // A project without a style card still gets its planner; the brief is then empty.
  const styleBrief = styleCard ? buildStyleBrief(styleCard) : "";
  const { content, error } = await askAgent(context, role, {
    variables: { requirement: intent, ...describe(project, intent), styleBrief },
    allowedTools,
    warning: `${toolId}: the planner failed`,
  });
  // Compared with undefined, so that an empty error text also counts as a failure.
  if (error !== undefined) return refuse("dispatch-failed", `规划员派发失败（${error}）。请重试，或${hint}。`);
  // Blank output counts as empty, but other output goes back untrimmed.
  if (!content?.trim()) return refuse("empty-output", `规划员返回了空草案（可能被中断或超时）。请重试，或${hint}。`);
  return { title: toolId, output: content, metadata: { ok: true } };
}
