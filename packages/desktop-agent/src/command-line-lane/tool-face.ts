import type { PermissionMode } from "@tessary/shared-contracts";
import type { BridgeFaceEntry } from "../contracts/command-line-lane";
import type { ToolDefinition } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import { toolFunction } from "../model-calls/request-payload";
import { ACTIVE_SKILL_SYSTEM_TOOLS, filterToolsForPolicy } from "../tools/tool-policy";

/** What may stand in a reply that presents something. The agent reads it in several places, always in the same words. */
export const PRESENTATION_REPLY = "呈现用的回复文字（讨论、解释、审稿意见，不含章节正文和改稿结果）";

/** For an agent that has tools of its own beside these, and that knows no other description of the project. */
export const BRIDGE_TOOL_DESCRIPTION_OVERRIDES: Readonly<Record<string, string>> = {
  present_result: `呈现结果并声明本轮收尾。每次把结果摆到用户面前、停下来等回应之前，都必须调用本工具，说明这一停是什么性质：awaiting_intent_confirmation=true 表示在等用户确认意图，false 表示本轮已经做完。${PRESENTATION_REPLY}要和本次调用写在同一条消息里。`,
  write_chapter:
    "写一章的完整流程：编写作简报、出初稿、同步故事档案、五维评审、终审定去向（需要时自动返修）。只返回摘要（标题、字数、结论），正文直接写入作品。传入的 brief 要写清本章的目标、各项参数、信息控制（哪些可以透露、哪些必须瞒住）、节奏、禁写内容和情绪目标。",
  read_file:
    "读取项目内的一个文件：对话附件、被引用的文件、设定文档和素材文档。filePath 是相对项目根目录的路径，例如 settings/世界观.md、materials/采访笔记.txt。读章节正文请改用 chapter_read。",
  search:
    "在项目的文本文件里搜索文字，回答「某句话出现在哪里」，每条命中给出文件、行号和该行内容。query 可以写正则表达式；glob 只按文件名后缀过滤（如 *.md，**/*.md 这类带路径的写法无效）；maxResults 限制命中条数。查故事设定和档案请优先用 query_story 等专门的查询工具，读整个文件请用 read_file。",
  list_files:
    "列出项目里某个文件夹的内容（文件和子文件夹），回答「里面有什么」。dirPath 相对项目根目录，不填就是根目录；recursive=true 列出所有层级，条目多时先列一层，再逐层往下看。名字以点开头的条目（如 .brimel、.git）不会列出，这是正常现象。",
} satisfies Partial<Record<ToolId, string>>;

/**
 * What the command-line agent may use of a run's tools: all but those for skills, which the author calls by name. They
 * keep the order of the run: the same run gives the same text, by which a process that knows it is found again.
 */
export function buildBridgeFaceEntries(
  tools: readonly ToolDefinition[],
  sessionMode?: PermissionMode,
): BridgeFaceEntry[] {
  return filterToolsForPolicy({ tools, sessionMode })
    .filter(({ id }) => !ACTIVE_SKILL_SYSTEM_TOOLS.has(id))
    .map((tool) => {
      const { name, description, parameters } = toolFunction(tool).function;
      return {
        name,
        description: BRIDGE_TOOL_DESCRIPTION_OVERRIDES[name] ?? description ?? "",
        inputSchema: parameters,
      };
    });
}
