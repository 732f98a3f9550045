import {
  isRecord,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
  permissionModeSchema,
} from "@tessary/shared-contracts";
import type { ToolClass } from "../contracts/permissions";
import type { ToolDefinition } from "../contracts/tool";

export const MODE_RANK: Readonly<Record<PermissionMode, number>> = { readonly: 0, suggest: 1, auto: 2 };

/** They change files, chapters, images or ledgers at once, with no review by the author. */
export const WRITE_TOOLS: ReadonlySet<string> = new Set([
  "write_file",
  "chapter_write",
  "memory_update",
  "generate_image",
  "edit_image",
  "git_commit",
  "save_craft_doc",
  "record_episode_mentions",
  "degrade_episode_mentions",
]);

/** They hand the author a patch, unless the call asks with `autoApply` for the change to hold at once. */
export const DIFF_TOOLS: ReadonlySet<string> = new Set([
  "rewrite_passage",
  "outline_update",
  "overview_update",
  "genre_contract_update",
  "story_decisions_update",
  "asset_cards_update",
  "setting_md_update",
  "story_sync_apply",
  "arc_ledger_update",
  "growth_curve_update",
  "pacing_curve_update",
  "episode_outlines_update",
  "emotion_curve_update",
  "creative_brief_update",
  "creative_preferences_update",
  "info_release_map_update",
  "promise_ledger_update",
  "author_profile_update",
  "dispatch_style_analyzer",
]);

/** They keep the ledger of what is true in the story: routine work in every mode but "readonly". */
export const WORLD_LEDGER_TOOLS: ReadonlySet<string> = new Set(["write_world_events", "amend_world_state"]);

/** No active skill can hide them: an agent must be able to look into a skill and to change to another. */
export const ACTIVE_SKILL_SYSTEM_TOOLS: ReadonlySet<string> = new Set([
  "skill",
  "skill_resource_list",
  "skill_resource_read",
]);

/** The tool result that stands in for the first call that asks for a change to hold at once. */
export const AUTO_APPLY_SELF_REVIEW_MESSAGE =
  "你请求了让修改立即生效（autoApply=true）。执行前请先自审：重新读取该字段的当前数据，逐条核对你准备做的每项修改是否正确、是否会误删或遗漏既有内容。确认无误后，把这次调用原样重发一遍，并加上 selfReviewConfirmed: true，即可生效。";

/** What bounds the tools of an agent: its session's mode, and the skill that it follows at the moment. */
export interface ToolPolicy {
  sessionMode?: PermissionMode;
  /** Without a list the skill leaves every tool; an empty list leaves the system's own. */
  activeSkillAllowedTools?: readonly string[];
  activeSkillPermission?: PermissionMode;
}

export function classifyTool(toolName: string): ToolClass {
  if (toolName === "git_commit") return "dangerous";
  if (WRITE_TOOLS.has(toolName)) return "write";
  return DIFF_TOOLS.has(toolName) ? "diff" : "read";
}

/** A skill can narrow the session's mode, never widen it. A mode that nobody knows counts as the default one. */
export function stricterMode(
  sessionMode: PermissionMode | undefined,
  skillPermission?: PermissionMode,
): PermissionMode {
  const mode = permissionModeSchema.catch(PERMISSION_MODE_DEFAULT).parse(sessionMode);
  return skillPermission && MODE_RANK[skillPermission] < MODE_RANK[mode] ? skillPermission : mode;
}

/** Throws, in words for the model, when the call may not run. */
export function assertToolAllowed(call: { toolName: string } & ToolPolicy): void {
  const { toolName, activeSkillAllowedTools: allowed } = call;
  if (allowed && !allowed.includes(toolName) && !ACTIVE_SKILL_SYSTEM_TOOLS.has(toolName)) {
    throw new Error(`tool "${toolName}" is not allowed by active skill`);
  }
  const mode = stricterMode(call.sessionMode, call.activeSkillPermission);
  const toolClass = classifyTool(toolName);
  if (mode === "readonly" && (toolClass !== "read" || WORLD_LEDGER_TOOLS.has(toolName))) {
    throw new Error(`tool "${toolName}" is not allowed in readonly mode`);
  }
  if (mode === "suggest" && (toolClass === "write" || toolClass === "dangerous")) {
    throw new Error(`tool "${toolName}" requires auto mode`);
  }
}

export function filterToolsForPolicy({
  tools,
  ...policy
}: { tools: readonly ToolDefinition[] } & ToolPolicy): ToolDefinition[] {
  return tools.filter(({ id }) => {
    try {
      assertToolAllowed({ toolName: id, ...policy });
      return true;
    } catch {
      return false;
    }
  });
}

/**
 * The parameters as they may reach the tool: outside the mode "auto" no change holds at once. Answers the very same
 * parameters when there is nothing to hold back.
 */
export function enforceAutoApplyTier(
  toolName: string,
  parameters: unknown,
  sessionMode?: PermissionMode,
  activeSkillPermission?: PermissionMode,
): unknown {
  if (!isRecord(parameters)) return parameters;
  // Its handler applies at once for callers within the process, but its definition offers models no such thing.
  if (toolName === "scene_graph_update" && "autoApply" in parameters) {
    const { autoApply: _, ...offered } = parameters;
    return offered;
  }
  if (classifyTool(toolName) !== "diff" || parameters.autoApply !== true) return parameters;
  if (stricterMode(sessionMode, activeSkillPermission) === "auto") return parameters;
  return { ...parameters, autoApply: false };
}

/** Whether the model has to look over its change once more before it holds. */
export function shouldGateAutoApply(toolName: string, parameters: unknown): boolean {
  if (classifyTool(toolName) !== "diff" || !isRecord(parameters)) return false;
  return parameters.autoApply === true && parameters.selfReviewConfirmed !== true;
}
