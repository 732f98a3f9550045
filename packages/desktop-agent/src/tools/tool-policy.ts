import {
  isRecord,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
  permissionModeSchema,
} from "@tessary/shared-contracts";
import type { ToolClass } from "../contracts/permissions";
import type { ToolDefinition } from "../contracts/tool";

export const MODE_RANK: Readonly<Record<PermissionMode, number>> = { readonly: 0, suggest: 1, auto: 2 };

/** The least mode in which a tool may run. */
const NEEDED_MODE: Readonly<Record<ToolClass, PermissionMode>> = {
  read: "readonly",
  ledger: "suggest",
  diff: "suggest",
  write: "auto",
  dangerous: "auto",
};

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

/** A skill can narrow the session's mode, never widen it. A mode that nobody knows counts as the default one. */
export function stricterMode(
  sessionMode: PermissionMode | undefined,
  skillPermission?: PermissionMode,
): PermissionMode {
  const mode = permissionModeSchema.catch(PERMISSION_MODE_DEFAULT).parse(sessionMode);
  return skillPermission && MODE_RANK[skillPermission] < MODE_RANK[mode] ? skillPermission : mode;
}

/** What the policy has to know of a tool. */
type BoundedTool = Pick<ToolDefinition, "id" | "class">;

/** Throws, in words for the model, when the call may not run. */
export function assertToolAllowed({ tool, ...policy }: { tool: BoundedTool } & ToolPolicy): void {
  const { activeSkillAllowedTools: allowed } = policy;
  if (allowed && !allowed.includes(tool.id) && !ACTIVE_SKILL_SYSTEM_TOOLS.has(tool.id)) {
    throw new Error(`tool "${tool.id}" is not allowed by active skill`);
  }
  const mode = stricterMode(policy.sessionMode, policy.activeSkillPermission);
  if (MODE_RANK[mode] >= MODE_RANK[NEEDED_MODE[tool.class]]) return;
  throw new Error(
    `tool "${tool.id}" ${mode === "readonly" ? "is not allowed in readonly mode" : "requires auto mode"}`,
  );
}

export function filterToolsForPolicy({
  tools,
  ...policy
}: { tools: readonly ToolDefinition[] } & ToolPolicy): ToolDefinition[] {
  return tools.filter((tool) => {
    try {
      assertToolAllowed({ tool, ...policy });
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
  tool: BoundedTool,
  parameters: unknown,
  sessionMode?: PermissionMode,
  activeSkillPermission?: PermissionMode,
): unknown {
  if (!isRecord(parameters)) return parameters;
  // Its handler applies at once for callers within the process, but its definition offers models no such thing.
  if (tool.id === "scene_graph_update" && "autoApply" in parameters) {
    const { autoApply: _, ...offered } = parameters;
    return offered;
  }
  if (tool.class !== "diff" || parameters.autoApply !== true) return parameters;
  if (stricterMode(sessionMode, activeSkillPermission) === "auto") return parameters;
  return { ...parameters, autoApply: false };
}

/** Whether the model has to look over its change once more before it holds. */
export function shouldGateAutoApply(tool: BoundedTool, parameters: unknown): boolean {
  if (tool.class !== "diff" || !isRecord(parameters)) return false;
  return parameters.autoApply === true && parameters.selfReviewConfirmed !== true;
}
