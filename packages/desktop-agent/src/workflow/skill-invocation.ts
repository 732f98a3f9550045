import { randomUUID } from "node:crypto";
import type { SessionMessage } from "@tessary/shared-contracts";
import type { SkillDefinition } from "../contracts/skill";
import type { ActiveSkill } from "../contracts/tool";
import { renderSkillPayload } from "../skills/skill-payload";

export interface SkillInvocation {
  name: string;
  input?: string;
}

/** "@skill outline 写第二卷", or the same with a slash: the author calls a skill by name. */
export function parseSkillInvocation(text: string): SkillInvocation | undefined {
  const [, name, rest = ""] = /^\s*[@/]skill\s+(\S+)([\s\S]*)$/.exec(text) ?? [];
  if (!name) return undefined;
  const input = rest.trim();
  return { name, ...(input && { input }) };
}

/** The skill enters the conversation as if the model had called it: the run loop then treats both alike. */
export function createSkillPreloadMessages(skill: SkillDefinition, input?: string): [SessionMessage, SessionMessage] {
  const { name, allowedTools, permission } = skill;
  const activeSkill: ActiveSkill = { name, allowedTools, permission };
  const output = renderSkillPayload(skill);
  const call = { id: randomUUID(), name: "skill", arguments: JSON.stringify({ name, input }) };
  const createdAt = Date.now();
  return [
    { id: randomUUID(), role: "assistant", content: "", toolCalls: [call], createdAt },
    {
      id: randomUUID(),
      role: "tool",
      content: output,
      toolResults: [{ toolCallId: call.id, toolName: call.name, output, metadata: { activeSkill } }],
      createdAt,
    },
  ];
}
