/*
 * Carries out the three kinds of step a skill can take. A prompt step runs as a child under the
 * calling session, a tool step executes one registered tool directly, and an agent step is
 * dispatched as a child by its role. The context of the step supplies the session, the signal and
 * the depth in each case.
 */
import type { SkillExecutionContext } from "../contracts/skill-run";
import type { ToolDefinition } from "../contracts/tool";
import { getProjectTree } from "../files/project-tree";
import { buildRuntimeSystemPrompt } from "../runtime/run-configuration";
import type { Delegation, RuntimeParts } from "../runtime/runtime-parts";
import { requireCachedSession } from "../sessions/cached-session";
import { buildReferenceBlock } from "../skills/skill-references";
import { assertToolAllowed } from "../tools/tool-policy";
import { toolRegistry } from "../tools/tool-registry";
import { dispatchChildAgent } from "./child-by-role";
import { runChild, tetherTo } from "./run-child";

/** How the steps of a skill reach models, tools and agents. */
export function createSkillHooks(parts: RuntimeParts): Delegation["skillHooks"] {
  return {
    /** Runs under the session that called the skill, but leaves nothing in its conversation. */
    async executePrompt(prompt, skill, context) {
      const session = requireCachedSession(context.sessionId);
      // Sections without content are filtered out before joining, so a step with no references and
      // no input sends just its prompt and the file tree.
      const sections = [
        prompt,
        buildReferenceBlock(context.skillContext?.resolvedReferences),
        `Project file structure:\n${await getProjectTree(session.projectPath)}`,
        context.input && `User request:\n${context.input}`,
      ];
      // `tetherTo` counts the step as one level below its caller, so skills nested in children
      // still run into the depth limit.
      const { content } = await runChild(parts, {
        ...tetherTo(context),
        source: "skill",
        role: skill.name,
        session,
        systemPrompt: await buildRuntimeSystemPrompt(session, parts.externalSkillRoots),
        request: sections.filter(Boolean).join("\n\n"),
        tools: toolsOfStep(context),
      });
      return content;
    },

    async executeTool(toolName, input, context) {
      const tool = toolRegistry.get(toolName);
      if (!tool) throw new Error(`tool "${toolName}" not found`);
      const { id: sessionId, projectPath, permissionMode: sessionMode } = requireCachedSession(context.sessionId);
      // Has to come before `execute`, which may already change files; the mode is that of the
      // calling session.
      assertToolAllowed({ tool, sessionMode });
      // Only the signal of the tether is used here. It gives the tool a signal that never fires
      // when the context has none.
      const { output } = await tool.execute(input, { sessionId, projectPath, abort: tetherTo(context).abort });
      return output;
    },

    async dispatchAgent(agentType, prompt, context) {
      const { content, status } = await dispatchChildAgent(parts, context.sessionId, agentType, prompt, context);
      return { content, status };
    },
  };
}

/**
 * `suppressAllTools` overrides the other two flags, which add up: with both set, spawn_agent,
 * write_file and chapter_write are all withheld.
 */
function toolsOfStep(context: SkillExecutionContext): ToolDefinition[] {
  if (context.suppressAllTools) return [];
  const withheld = new Set([
    ...(context.suppressSpawnAgent ? ["spawn_agent"] : []),
    ...(context.suppressWriteTools ? ["write_file", "chapter_write"] : []),
  ]);
  return toolRegistry.all().filter(({ id }) => !withheld.has(id));
}
