/*
 * Describes what a running skill can call on and collects what it brings. The runtime's hooks gain
 * executeSkill, so that a plan can run another skill, and the results gather in one SkillYield
 * that is changed in place.
 */
import type { PendingConfirmation } from "@tessary/shared-contracts";
import type { SkillDefinition } from "../contracts/skill";
import type { SkillExecutionContext, SkillExecutionResult } from "../contracts/skill-run";

/** What a skill sets to work. The runtime supplies it. */
export interface SkillHooks {
  executePrompt(prompt: string, skill: SkillDefinition, context: SkillExecutionContext): Promise<string>;
  executeTool(toolName: string, input: unknown, context: SkillExecutionContext): Promise<string>;
  requestConfirmation(
    toolName: string,
    input: unknown,
    context: SkillExecutionContext,
  ): Promise<{ approved: boolean; pending: PendingConfirmation }>;
  /**
   * May be absent; a spawn_agent node then throws.
   */
  dispatchAgent?(
    agentType: string,
    prompt: string,
    context: SkillExecutionContext,
  ): Promise<{ content: string; status: string }>;
}

/** The hooks, and the executor itself for a skill that calls another one. */
export interface SkillRunHooks extends SkillHooks {
  executeSkill(skillName: string, context: SkillExecutionContext): Promise<SkillExecutionResult>;
}

/** What a run has brought so far. */
export type SkillYield = Pick<SkillExecutionResult, "outputs" | "checkpoints" | "pendingConfirmations" | "nested">;

/**
 * Makes new arrays on each call, because they are pushed to: a shared constant would mix the
 * results of separate runs.
 */
export function emptyYield(): SkillYield {
  return { outputs: [], checkpoints: [], pendingConfirmations: [], nested: [] };
}

/**
 * The first three lists join the caller's own, after what is there. Of the nested skill itself
 * only name and status are noted, so skills that it called in turn do not appear in the caller's
 * nested list.
 */
export function addNestedSkill(gained: SkillYield, nested: SkillExecutionResult): void {
  gained.outputs.push(...nested.outputs);
  gained.checkpoints.push(...nested.checkpoints);
  gained.pendingConfirmations.push(...nested.pendingConfirmations);
  gained.nested.push({ skill: nested.skill, status: nested.status });
}
