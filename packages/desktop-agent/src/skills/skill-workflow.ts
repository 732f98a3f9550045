/*
 * Finds a skill by name, runs it and reports what it gained together with the state from which a
 * later call can go on. `executeSkill` looks for a former run that waits, then hands over to
 * `runSkillPlan` or `runSteps`; both return a yield and the progress made. Nested skills come back
 * through the same `executeSkill`, one level deeper. References are shared through `skillContext`,
 * which the callees fill and which is read once they are done.
 */
import type { SkillDefinition, SkillWorkflowStep } from "../contracts/skill";
import type { SkillExecutionContext, SkillExecutionResult, SkillRunState } from "../contracts/skill-run";
import { MAX_SPAWN_DEPTH, SpawnDepthExceededError } from "../runs/spawn-depth";
import { addNestedSkill, emptyYield, type SkillHooks, type SkillRunHooks, type SkillYield } from "./skill-hooks";
import { runSkillPlan } from "./skill-plan";
import type { SkillRegistry } from "./skill-registry";
import { createSkillRunState } from "./skill-run-state";

export interface WorkflowExecutorOptions extends SkillHooks {
  registry: SkillRegistry;
}

/** Runs a skill by its plan, or else step by step; a skill from a package is one step with its instructions. */
export function createWorkflowExecutor(options: WorkflowExecutorOptions): Pick<SkillRunHooks, "executeSkill"> {
  // `executeSkill` is put in last, so that nested calls pass the same depth check and registry as
  // the outer one.
  const hooks: SkillRunHooks = { ...options, executeSkill };

  async function executeSkill(skillName: string, context: SkillExecutionContext): Promise<SkillExecutionResult> {
    const depth = context.skillDepth ?? 0;
    // Checked before anything runs, so that a skill which calls itself ends in an error and not in
    // endless recursion.
    if (depth > MAX_SPAWN_DEPTH) throw new SpawnDepthExceededError(depth);
    const skill = requireSkill(options.registry, skillName, context);
    const unfinished = unfinishedRun(skill, context);

    // "story" has both, and its steps hold.
    const plan = skill.name === "story" && skill.workflow ? undefined : skill.compiledPlan;
    const { gained, progress } = plan
      ? await runSkillPlan(skill, plan, unfinished, context, hooks)
      : await runSteps(skill, unfinished, context, hooks);

    // This must follow the run, for the references that it loaded are in the context only then.
    // They are spread after `progress` and so replace any lists of the same name there. Without a
    // context the lists are empty and the new state starts its own cache.
    const { resolvedReferences = [], referenceCache } = context.skillContext ?? {};
    const loadedReferenceKeys = resolvedReferences.map(({ key }) => key);
    const references = { loadedReferenceKeys, resolvedReferences, referenceCache };
    const skillRunState = createSkillRunState({ skill: skill.name, ...progress, ...references });
    return { skill: skill.name, status: "completed", ...gained, skillRunState };
  }
  return { executeSkill };
}

export function requireSkill(
  registry: SkillRegistry,
  skillName: string,
  context: SkillExecutionContext,
): SkillDefinition {
  const skill = registry.get(skillName, context.skillScope);
  if (!skill) throw new Error(`skill "${skillName}" not found`);
  return skill;
}

/** Only a run that waits at a node goes on; any other starts afresh. */
function unfinishedRun(skill: SkillDefinition, { skillContext }: SkillExecutionContext): SkillRunState | undefined {
  // A nested skill receives its caller's `skillContext`; the comparison of names keeps it from
  // taking up the caller's state as its own.
  const former = skillContext?.skillRunState;
  return former?.skill === skill.name && (former.currentNodeId || former.pendingUserAction) ? former : undefined;
}

async function runSteps(
  skill: SkillDefinition,
  unfinished: SkillRunState | undefined,
  context: SkillExecutionContext,
  hooks: SkillRunHooks,
) {
  const gained = emptyYield();
  const instructions: SkillWorkflowStep = { id: `${skill.name}:prompt`, type: "prompt", content: skill.prompt };
  const steps = skill.workflow?.steps ?? [instructions];
  // In a fresh run the prompts may not spawn agents; the other kinds of step get the context as it
  // came.
  const promptContext = unfinished ? context : { ...context, suppressSpawnAgent: true };
  for (const step of steps) {
    // Steps run strictly in turn, and a hook that throws ends the whole run without a partial
    // result.
    await runStep(step, skill, step.type === "prompt" ? promptContext : context, hooks, gained);
  }
  return { gained, progress: { completedNodeIds: steps.map(({ id }) => id) } };
}

async function runStep(
  step: SkillWorkflowStep,
  skill: SkillDefinition,
  context: SkillExecutionContext,
  hooks: SkillRunHooks,
  gained: SkillYield,
): Promise<void> {
  switch (step.type) {
    case "prompt":
      gained.outputs.push(await hooks.executePrompt(step.content, skill, context));
      return;
    case "tool":
      gained.outputs.push(await hooks.executeTool(step.toolName, step.input, context));
      return;
    case "checkpoint":
      gained.checkpoints.push(step.label);
      return;
    case "confirm":
      // The request is only collected here: the loop goes on to the next step without waiting for
      // an answer.
      gained.pendingConfirmations.push((await hooks.requestConfirmation(step.toolName, step.input, context)).pending);
      return;
    case "skill": {
      // The depth is raised on a copy, so that steps after this one still run at the outer depth.
      const inner = { ...context, skillDepth: (context.skillDepth ?? 0) + 1 };
      addNestedSkill(gained, await hooks.executeSkill(step.skill, inner));
    }
  }
}
