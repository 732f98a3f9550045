/*
 * Carries out a single node of a plan. What it brings goes into gained, or for a reference into
 * the skill context, and failures pass on to the caller. The order of nodes, the pauses and the
 * record of completed ones belong to runSkillPlan.
 */
import type { SkillDefinition, SkillPlanNode } from "../contracts/skill";
import type { SkillExecutionContext } from "../contracts/skill-run";
import { logger } from "../runs/logger";
import { addNestedSkill, type SkillRunHooks, type SkillYield } from "./skill-hooks";
import { loadReference } from "./skill-references";

export async function executeCompiledNode(
  node: SkillPlanNode,
  skill: SkillDefinition,
  context: SkillExecutionContext,
  hooks: SkillRunHooks,
  gained: SkillYield,
): Promise<void> {
  switch (node.type) {
    case "instruction":
      gained.outputs.push(await hooks.executePrompt(node.content, skill, context));
      return;
    case "load_reference":
      return loadReferenceInto(context, skill, node);
    case "delegate_skill": {
      // The node's own input goes first, even an empty one; otherwise the nested skill gets the
      // input of this run.
      const input = node.input ?? context.input;
      addNestedSkill(gained, await hooks.executeSkill(node.skillName, { ...context, input }));
      return;
    }
    // Only registers the question. The answer arrives as the input of a later run, where
    // runSkillPlan picks it up.
    case "ask_user": {
      const { question, choices } = node;
      const { pending } = await hooks.requestConfirmation("ask_user", { question, choices }, context);
      gained.pendingConfirmations.push(pending);
      return;
    }
    case "spawn_agent": {
      // Throwing keeps runSkillPlan from counting the node as completed.
      if (!hooks.dispatchAgent) throw new Error("dispatchAgent is not configured");
      const { content, status } = await hooks.dispatchAgent(node.agentType, node.prompt, context);
      gained.outputs.push(content);
      gained.nested.push({ skill: node.agentType, status });
      return;
    }
    case "checkpoint":
      gained.checkpoints.push(node.label ?? node.id);
      return;
    case "finish":
      return;
    // A type without a case leaves a note in the outputs, and the plan goes on as if the node were
    // done.
    default: {
      const { type }: { type: string } = node;
      gained.outputs.push(`[${type}] node is not yet implemented — skipped.`);
    }
  }
}

async function loadReferenceInto(
  { skillContext }: SkillExecutionContext,
  skill: SkillDefinition,
  { path, mode }: Extract<SkillPlanNode, { type: "load_reference" }>,
): Promise<void> {
  const cache = skillContext?.referenceCache;
  // The reference is loaded even without a skill context, but then only a warning remains of it.
  const reference = await loadReference({ skillDir: skill.location, referencePath: path, mode, cache });
  if (skillContext) skillContext.resolvedReferences.push(reference);
  else logger.warn({ path, skill: skill.name }, "load_reference: skillContext unavailable, reference discarded");
}
