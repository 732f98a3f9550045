import type { PermissionMode } from "@tessary/shared-contracts";
import type { BridgeFaceEntry } from "../contracts/command-line-lane";
import type { ToolDefinition } from "../contracts/tool";
import { toolFunction } from "../model-calls/request-payload";
import { filterToolsForPolicy } from "../tools/tool-policy";

/** What a turn cannot do without: its end, chapters, reading the story and files, research. */
export const BRIDGE_TOOL_FACE_TIER1 = [
  "present_result",
  "write_chapter",
  "chapter_list",
  "chapter_read",
  "outline_read",
  "query_story",
  "query_relations",
  "query_chapter_summary",
  "query_arc_summary",
  "scene_graph_read",
  "query_promise",
  "query_cognition_graph",
  "read_file",
  "search",
  "list_files",
  "web_search",
  "wiki_search",
] as const;

/** They change fields and documents. */
export const BRIDGE_TOOL_FACE_TIER2 = [
  "outline_update",
  "overview_update",
  "memory_update",
  "scene_graph_update",
  "info_release_map_update",
  "promise_ledger_update",
  "genre_contract_update",
  "rewrite_passage",
  "setting_md_update",
  "asset_cards_update",
] as const;

/** Everything else that the leader can do in the run loop. */
export const BRIDGE_TOOL_FACE_PARITY = [
  "write_file",
  "memory_query",
  "generate_image",
  "edit_image",
  "chapter_write",
  "story_decisions_update",
  "project_meta",
  "list_stale_fields",
  "dismiss_stale_fields",
  "catalog_entries",
  "get_entry",
  "query_mentions",
  "query_craft",
  "query_world_state",
  "query_world_slice",
  "find_world_refs",
  "write_world_events",
  "amend_world_state",
  "build_world_snapshot",
  "materialize_chapter_summary",
  "record_episode_mentions",
  "degrade_episode_mentions",
  "query_cognition",
  "info_release_map_read",
  "query_arc",
  "arc_ledger_update",
  "record_arc_audit",
  "growth_curve_update",
  "pacing_curve_update",
  "emotion_curve_update",
  "episode_outlines_update",
  "creative_brief_update",
  "creative_preferences_update",
  "author_profile_update",
  "feedback_ledger_write",
  "feedback_ledger_read",
  "git_status",
  "git_log",
  "git_commit",
  "git_diff",
  "wiki_read",
  "web_fetch",
  "render_page",
  "parse_document",
  "analyze_image",
  "save_craft_doc",
  "story_sync_apply",
  "request_style_input",
  // Orchestration
  "spawn_agent",
  "spawn_agent_bg",
  "bg_tasks_status",
  "bg_task_result",
  "bg_task_cancel",
  "diagnose_impacts",
  "start_batch",
  "batch_status",
  "end_batch",
  "set_participation_gear",
  "dispatch_researcher",
  "dispatch_story_planner",
  "dispatch_episode_planner",
  "dispatch_style_analyzer",
] as const;

export const BRIDGE_TOOL_FACE: readonly string[] = [
  ...BRIDGE_TOOL_FACE_TIER1,
  ...BRIDGE_TOOL_FACE_TIER2,
  ...BRIDGE_TOOL_FACE_PARITY,
];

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
};

/** The tools of a run that the command-line agent may use, in the order of the face. */
export function bridgeFaceToolIds(tools: readonly ToolDefinition[], sessionMode?: PermissionMode): string[] {
  const allowed = new Set(filterToolsForPolicy({ tools, sessionMode }).map(({ id }) => id));
  return BRIDGE_TOOL_FACE.filter((id) => allowed.has(id));
}

/** In the order of the run's tools: the same run gives the same text, by which a process that knows it is found again. */
export function buildBridgeFaceEntries(
  tools: readonly ToolDefinition[],
  sessionMode?: PermissionMode,
): BridgeFaceEntry[] {
  const offered = new Set(bridgeFaceToolIds(tools, sessionMode));
  return tools
    .filter(({ id }) => offered.has(id))
    .map((tool) => {
      const { name, description, parameters } = toolFunction(tool).function;
      return {
        name,
        description: BRIDGE_TOOL_DESCRIPTION_OVERRIDES[name] ?? description ?? "",
        inputSchema: parameters,
      };
    });
}
