/*
 * Turns a role into a complete child run: system prompt, request and tools, all handed to
 * runChild. There are two ways to do so. One takes the role's definition, if there is one, and a
 * free prompt; the other fills the role's prompt file with variables and picks the model assigned
 * to that role. Both add the runtime's system prompt for the child's session.
 */
import type {
  AgentDefinition,
  RunSubagentOptions,
  SubagentCompletion,
  SubagentDispatchResult,
} from "../contracts/child-agents";
import { loadAgentPrompt, renderTask } from "../model-calls/agent-prompts";
import { assignmentCallOptions, resolveTaskModelForAgent, taskSlotOfAgent } from "../model-calls/task-slots";
import { loadAgentDefinition } from "../runtime/agent-definitions";
import { buildRuntimeSystemPrompt, joinPrompts, registeredTools } from "../runtime/run-configuration";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { type ChildTether, runChild, tetherTo } from "./run-child";

type Child = Pick<SubagentCompletion, "session" | "role">;

/** Waits for a child of the given role. */
export async function dispatchChildAgent(
  parts: RuntimeParts,
  parentSessionId: string,
  role: string,
  prompt: string,
  caller: RunSubagentOptions,
): Promise<SubagentDispatchResult["result"]> {
  // The dispatcher supplies the session and calls this back with it; the caller's ties are added
  // here, so the child stays bound to whoever waits for it.
  const complete = (child: SubagentCompletion) => runChildAgent(parts, child, tetherTo(caller));
  const { result } = await parts.subagents.dispatch({ parentSessionId, role, prompt, complete });
  return result;
}

/** A child by its role alone. The project may hold a file that shapes the role. */
export async function runChildAgent(
  parts: RuntimeParts,
  { session, role, prompt }: Child & Pick<SubagentCompletion, "prompt">,
  options: ChildTether & { persistMessages?: boolean },
): Promise<{ content: string }> {
  const { externalSkillRoots: extraRoots } = parts;
  // Loaded for each run from the project of the child's own session. It may be null, and then the
  // role's name in the request is all that shapes the child.
  const definition = await loadAgentDefinition({ projectPath: session.projectPath, role, extraRoots });
  // The options are spread first, so they cannot replace the role, session, prompts or tools set
  // below.
  return runChild(parts, {
    ...options,
    source: "subagent",
    role,
    session,
    systemPrompt: joinPrompts(definition?.systemPrompt, await buildRuntimeSystemPrompt(session, extraRoots)),
    request: `${roleHeader(role, definition)}\n\n${prompt}`,
    tools: registeredTools(definition?.allowedTools),
  });
}

function roleHeader(role: string, definition: AgentDefinition | null): string {
  // Without a definition the header also has to say how to work, since no system prompt of the
  // role does.
  if (!definition) {
    return `You are acting as the **${role}** subagent. Complete the task focused, then return your final answer.`;
  }
  const { description } = definition;
  // A role "critic" described as "Reads drafts." gives "You are the **critic** agent. Reads
  // drafts."; without a description the sentence ends after "agent."
  return `You are the **${role}** agent.${description ? ` ${description}` : ""}`;
}

/** A child whose prompts stand in the role's prompt file, and whose model is the author's choice for that work. */
export async function runChildAgentWithExplicitSystem(
  parts: RuntimeParts,
  { session, role }: Child,
  variables: Readonly<Record<string, string>>,
  { allowedTools, ...tether }: ChildTether & { allowedTools?: readonly string[] },
): Promise<{ content: string }> {
  // The file holds two parts: the system text is used as it stands, and the template becomes the
  // request once the variables are filled in.
  const { system, userTemplate } = await loadAgentPrompt(role);
  return runChild(parts, {
    ...tether,
    source: "subagent",
    role,
    session,
    systemPrompt: joinPrompts(system, await buildRuntimeSystemPrompt(session, parts.externalSkillRoots)),
    request: `You are the **${role}** agent.\n\n${renderTask(userTemplate, variables)}`,
    tools: registeredTools(allowedTools),
    // A function, so the assignment is looked up when the run asks for it and not while this
    // object is built. taskType follows the spread and therefore wins over one from the
    // assignment.
    modelOptions: () => ({
      ...assignmentCallOptions(resolveTaskModelForAgent(role)),
      taskType: taskSlotOfAgent(role),
    }),
  });
}
