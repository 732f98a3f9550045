import { isRecord, permissionModeSchema, type SessionMessage, textsIn } from "@tessary/shared-contracts";
import type { LoopOptions } from "../contracts/run-loop";
import type { ActiveSkill } from "../contracts/tool";

/** The skill that a tool result activates, in so far as its record is sound. */
export function readActiveSkillMetadata(metadata: Record<string, unknown> | undefined): ActiveSkill | undefined {
  const skill = metadata?.activeSkill;
  if (!isRecord(skill)) return undefined;
  return {
    name: typeof skill.name === "string" ? skill.name : undefined,
    allowedTools: Array.isArray(skill.allowedTools) ? textsIn(skill.allowedTools) : undefined,
    permission: permissionModeSchema.optional().catch(undefined).parse(skill.permission),
  };
}

/** The skill that was activated last in a conversation. */
export function readLatestActiveSkillMetadata(messages: readonly SessionMessage[]): ActiveSkill | undefined {
  for (const { role, toolResults = [] } of messages.toReversed()) {
    if (role !== "tool") continue;
    for (const { metadata } of toolResults.toReversed()) {
      const skill = readActiveSkillMetadata(metadata);
      if (skill) return skill;
    }
  }
  return undefined;
}

/** The skill as it is on disk now. One that no longer loads restricts nothing. */
export async function resolveLatestActiveSkillMetadata(
  { sessionId, skillExecutor }: Pick<LoopOptions, "sessionId" | "skillExecutor">,
  recorded: ActiveSkill | undefined,
): Promise<ActiveSkill | undefined> {
  if (!recorded?.name || !skillExecutor) return recorded;
  const skill = await skillExecutor.loadSkill(sessionId, recorded.name);
  return skill && { name: skill.name, allowedTools: skill.allowedTools, permission: skill.permission };
}
