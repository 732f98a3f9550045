/*
 * Runs a child agent to its end within the current turn and returns its final words as the tool's
 * output. The handler takes session, stop signal and depth from the context and gives them to the
 * executor. A missing runtime, an empty answer and a failure each become a text the model can act
 * on.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";

const parametersSchema = z.object({
  agentType: z
    .string()
    .describe("The role or type of the subagent, e.g. story-architect, narrative-writer, consistency-checker"),
  prompt: z
    .string()
    .describe(
      "Task description and all relevant context for the subagent — it does not share your conversation history",
    ),
});

/** Hands a task to a child agent and waits for its answer. A child that fails is an answer, too. */
export const spawnAgentTool = defineTool({
  id: "spawn_agent",
  class: "read",
  description:
    "Spawn a focused subagent (e.g. story-architect, character-designer) to complete a specialized task. The subagent runs in its own child session with full tool access, then returns its final answer. Use when a skill explicitly asks you to dispatch a subagent, or when a sub-task benefits from a dedicated focused agent.",
  parameters: parametersSchema,
  execute: withParameters(
    parametersSchema,
    async ({ agentType, prompt }, context: ToolContext): Promise<ToolResult> => {
      // The depth is handed on as it stands, with 0 for a context that has none; nothing is added
      // here.
      const { sessionId, abort, skillExecutor, spawnDepth = 0, emitChildEvent } = context;
      const title = `spawn_agent: ${agentType}`;
      if (!skillExecutor) {
        return { title, output: "Subagent dispatch is unavailable in this context (no runtime bound)." };
      }
      try {
        const options = { abort, spawnDepth, emitChildEvent };
        // Awaiting inside the try is what brings a later rejection of the child into the catch.
        const { content } = await skillExecutor.runSubagent(sessionId, agentType, prompt, options);
        // An empty answer would tell the model nothing, so it is replaced by a sentence.
        return { title, output: content || `Subagent "${agentType}" completed without output.` };
      } catch (error) {
        return { title, output: `Subagent "${agentType}" failed: ${errorMessage(error)}`, metadata: { ok: false } };
      }
    },
    (error): ToolResult => ({ title: "spawn_agent", output: `Error: ${z.prettifyError(error)}` }),
  ),
});
