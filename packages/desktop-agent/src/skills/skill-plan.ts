/*
 * Runs the nodes of a plan in the order of their array and returns what they brought, along with
 * the progress. Nothing is kept here between runs: a caller continues a plan by passing that
 * progress back as the unfinished state. Answers from the author are stored by node id and added
 * to the instructions that follow.
 */
import type { PendingUserAction } from "@tessary/shared-contracts";
import type { SkillDefinition, SkillPlan, SkillPlanNode } from "../contracts/skill";
import type { SkillExecutionContext, SkillRunState } from "../contracts/skill-run";
import { emptyYield, type SkillRunHooks, type SkillYield } from "./skill-hooks";
import { executeCompiledNode } from "./skill-plan-node";

type Progress = Pick<SkillRunState, "currentNodeId" | "completedNodeIds" | "pendingUserAction" | "userResponses">;

/**
 * Walks a plan until it ends or has to wait: for the author's answer, or before the first agent. The author so sees what
 * a skill is about before it sets agents to work.
 */
export async function runSkillPlan(
  skill: SkillDefinition,
  { nodes, entryNodeId }: SkillPlan,
  unfinished: SkillRunState | undefined,
  context: SkillExecutionContext,
  hooks: SkillRunHooks,
): Promise<{ gained: SkillYield; progress: Progress }> {
  const gained = emptyYield();
  // Raised once for the whole plan, so skills called from it see a depth one higher; a missing
  // depth counts as 0.
  const inner = { ...context, skillDepth: (context.skillDepth ?? 0) + 1 };
  const completed = new Set(unfinished?.completedNodeIds);
  // Settled before the answer below is added. With a question q followed by an agent s, the second
  // run takes the answer and stops at s; the third starts with q completed and runs s.
  const isFirstExecution = completed.size === 0;
  const userResponses = { ...unfinished?.userResponses };
  let currentNodeId: string | undefined = unfinished?.currentNodeId ?? entryNodeId;
  let pendingUserAction: PendingUserAction | undefined = unfinished?.pendingUserAction;

  // A blank input answers nothing: the action stays pending, and the walk comes back to the same
  // question.
  if (pendingUserAction && context.input?.trim()) {
    userResponses[pendingUserAction.nodeId] = context.input;
    completed.add(pendingUserAction.nodeId);
    pendingUserAction = undefined;
    // Without a current node the walk starts at the first node not yet completed.
    currentNodeId = undefined;
  }

  let isReached = currentNodeId === undefined;
  for (const [at, node] of nodes.entries()) {
    // Looked at between nodes only. What was completed before stays in the progress.
    if (context.abort?.aborted) break;
    if (completed.has(node.id)) continue;
    isReached ||= node.id === currentNodeId;
    if (!isReached) continue;

    if (node.type === "spawn_agent" && isFirstExecution) {
      // The node is not completed, only remembered, so the next run begins with it.
      currentNodeId = node.id;
      break;
    }
    if (node.type === "ask_user") {
      const { id: nodeId, question, choices } = node;
      pendingUserAction = { type: "ask_user", nodeId, question, choices, createdAt: Date.now() };
      await executeCompiledNode(node, skill, inner, hooks, gained);
      // A question counts as completed only once its answer has come in, at the top of a later
      // run.
      currentNodeId = nodeId;
      break;
    }
    if (node.type === "instruction") {
      const content = withAnswers(node.content, userResponses, nodes);
      // Completed nodes must not restrict an instruction any more, so they are left out.
      const later = nodes.slice(at + 1).filter(({ id }) => !completed.has(id));
      const restricted = { ...inner, ...restrictionsBefore(later, isFirstExecution) };
      await executeCompiledNode({ ...node, content }, skill, restricted, hooks, gained);
    } else {
      await executeCompiledNode(node, skill, inner, hooks, gained);
    }
    completed.add(node.id);
    currentNodeId = undefined;
  }
  return { gained, progress: { currentNodeId, completedNodeIds: [...completed], pendingUserAction, userResponses } };
}

/** An instruction must not do by itself what a later node is there for. */
function restrictionsBefore(later: readonly SkillPlanNode[], isFirstExecution: boolean) {
  // Only a question directly after the instruction takes all its tools away, while an agent
  // anywhere later blocks writing. For an instruction followed by a checkpoint and an agent, a
  // continued run sets suppressWriteTools alone. Conditions that do not hold add no key, so
  // restrictions already in the context survive.
  const asksNext = later[0]?.type === "ask_user";
  return {
    ...(asksNext && { suppressAllTools: true }),
    ...((asksNext || isFirstExecution) && { suppressSpawnAgent: true }),
    ...(later.some(({ type }) => type === "spawn_agent") && { suppressWriteTools: true }),
  };
}

function withAnswers(content: string, responses: Record<string, string>, nodes: readonly SkillPlanNode[]): string {
  return Object.keys(responses).length > 0 ? `${content}\n\n${formatUserResponses(responses, nodes)}` : content;
}

export function formatUserResponses(responses: Record<string, string>, nodes: readonly SkillPlanNode[]): string {
  // Gives lines such as "- Where?: Paris". An answer whose question is no longer in the plan is
  // shown under its node id.
  const answers = Object.entries(responses).map(([nodeId, answer]) => {
    const node = nodes.find(({ id }) => id === nodeId);
    return `- ${node?.type === "ask_user" ? node.question : nodeId}: ${answer}`;
  });
  return ["[用户已确认的设定]", ...answers].join("\n");
}
