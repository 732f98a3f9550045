/*
 * Hands one research question to a child agent and returns its report as the tool's output.
 * Parameters that pass the schema reach `research`, which turns them into a labelled brief, asks
 * the agent with a fixed list of tools and sorts the reply into unavailable, failed, empty or
 * usable. The unusable outcomes become ordinary results whose text names the next step, so the
 * caller can carry on.
 */
import { z } from "zod";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext, ToolResult } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import { logger } from "../runs/logger";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";
import { refusal } from "./refusal";

const toolId = "dispatch_researcher";

/**
 * Passed as `allowedTools`, so the agent's reach is set here and not by the caller.
 */
const RESEARCH_TOOLS: readonly ToolId[] = [
  "wiki_search",
  "wiki_read",
  "web_search",
  "web_fetch",
  "render_page",
  "parse_document",
  "analyze_image",
  "query_story",
  "query_craft",
  "project_meta",
];

const parameters = z.object({
  researchQuestion: z.string().min(1).describe("研究问题（要澄清什么）——一段话说清"),
  creativeContext: z
    .string()
    .describe("创作背景（这次研究服务什么创作决定，如「主角金手指选型」「OOC 判定基准」）")
    .optional(),
  knownAndHypotheses: z.string().describe("已知与假设（项目已有设定/你已知道的前提，避免 researcher 重查）").optional(),
  constraints: z.string().describe("约束（原则、采信偏好，如「只认官方设定集」「二创设定仅参考」）").optional(),
  expectedOutput: z.string().describe("期望产出（报告侧重什么，如「能力对照表」「时间线梳理」）").optional(),
});
type ResearchTask = z.output<typeof parameters>;

/**
 * A clause, not a sentence: it is set behind 可 or 或 in the messages below and has to read well
 * after both.
 */
const INSTEAD = "改直接调研究工具（wiki_search / web_search / web_fetch 等）完成这次查询";

export const researcherTool = defineTool({
  id: toolId,
  class: "read",
  description: `派研究员去查作品外面的世界，多个来源互相核对：原作正典、wiki、网页、文档、图片。例：“清末内河渡船夜里怎么打灯号，船家之间有什么规矩”。
报告带出处，开头是一段“简要理解”，用来看它有没有会错意；每条结论标可信度；正典说法互相冲突时并列出来，由作者选。
适合要多个来源、多步查证或归纳的问题。只查一个词条、一个网页，直接用 wiki_search、web_fetch 等研究工具，不必派发。
它答“需要澄清”，是问题有歧义：转告作者，作者补上以后重新派发。报告值得留下，就建议作者沉淀：存成技法文档（save_craft_doc）或设定卡（asset_cards_update）。`,
  parameters,
  execute: withParameters(
    parameters,
    research,
    (error): ToolResult => ({ title: toolId, output: `Error: ${z.prettifyError(error)}` }),
  ),
});

async function research(task: ResearchTask, context: ToolContext): Promise<ToolResult> {
  const { content, error, unavailable } = await askAgent(context, "researcher-agent", {
    variables: { brief: writeBrief(task) },
    allowedTools: RESEARCH_TOOLS,
    warning: `${toolId}: the researcher failed`,
  });
  // Settled before the content is looked at, because an unavailable agent would otherwise be
  // reported as an empty report and invite a pointless retry.
  if (unavailable) {
    logger.warn({ projectPath: context.projectPath }, `${toolId}: no agent can be asked here`);
    return { title: toolId, output: `研究员派发通道不可用（当前 runtime 未注入子 agent 执行器）。可${INSTEAD}。` };
  }
  if (error !== undefined) {
    return refusal(toolId, "dispatch-failed", `研究员派发失败（${error}）。请重试，或${INSTEAD}。`);
  }
  // A report of nothing but whitespace counts as empty too.
  if (!content?.trim()) {
    const output = "研究员返回了空报告（可能被中断或超时）。请重试，或改直接调研究工具完成这次查询。";
    return refusal(toolId, "empty-report", output);
  }
  return { title: toolId, output: content, metadata: { ok: true, researchQuestion: task.researchQuestion } };
}

function writeBrief(task: ResearchTask): string {
  const parts = [
    ["研究问题（要澄清什么）：", task.researchQuestion],
    ["创作背景（服务什么决定）：", task.creativeContext],
    ["已知与假设：", task.knownAndHypotheses],
    ["约束（原则、采信偏好）：", task.constraints],
    ["期望产出：", task.expectedOutput],
  ] as const;
  // The question's line is kept whatever it holds; an optional part that is missing or blank loses
  // its label as well. With only a question and constraints given, the brief has two lines.
  return parts.flatMap(([label, text], at) => (at === 0 || text?.trim() ? label + (text ?? "").trim() : [])).join("\n");
}
