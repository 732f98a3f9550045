/*
 * Carries one tool call from an agent to its handler and shapes the reply. Path checks and an
 * unregistered tool id throw, whereas a refusal from the parameter step comes back as an ordinary
 * reply. A handler that succeeds may get a note about unknown names or a name legend appended to
 * its output, but not both.
 */
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { withWaitingPlan } from "../../story/field-updates/waiting-plan";
import { throwIfStopped } from "../../workspace/tool-calls/stopped-run";
import type { ToolCall, ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { nameLegend, speaksInIds } from "./name-legend";
import { type NamedParameterNeeds, readDocument, withIds } from "./named-parameters";

export interface ToolExecuteRequest extends ToolCall {
  toolId: string;
}

export interface ToolDispatcherNeeds extends NamedParameterNeeds {
  handlers: ReadonlyMap<string, ToolHandler>;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
}

export type ToolDispatcher = ReturnType<typeof createToolDispatcher>;

/** The one door through which the tools of agents reach a project. */
export function createToolDispatcher({ handlers, allowedPaths, ...needs }: ToolDispatcherNeeds) {
  return {
    async handleToolExecute({ toolId, ...call }: ToolExecuteRequest): Promise<ToolReply> {
      const { sessionId, projectDir, abort } = call;
      allowedPaths.assertSafePath(projectDir);
      assertProjectFolder(projectDir);
      const handler = handlers.get(toolId);
      if (!handler) throw new Error(`Unknown tool: ${toolId}`);
      needs.log.info({ toolId, sessionId, projectDir }, "tool:execute");
      throwIfStopped(abort);
      // The handler receives the params returned here in place of those the agent sent. A refusal
      // ends the call before the handler has run.
      const identified = await withIds(withWaitingPlan(needs, sessionId), projectDir, toolId, call.params);
      if ("refused" in identified) return identified.refused;
      const reply = await handler({ ...call, params: identified.params });
      // What the handler wrote stays written, but a stopped run has no use for the reply.
      throwIfStopped(abort);
      // Two unknown names A and B become 「A」、「B」. With none the text is empty, and the note is
      // skipped.
      const unknown = identified.unknown.map((name) => `「${name}」`).join("、");
      if (unknown) return { ...reply, output: `${reply.output}\n没有找到${unknown}，先照原样写下。` };
      // Programs call without a conversation, and read no output.
      if (sessionId === "" || !speaksInIds(toolId)) return reply;
      // The document is read only after the handler has finished, so the legend can cover what the
      // call has just changed.
      return { ...reply, output: reply.output + nameLegend(reply.output, await readDocument(needs, projectDir)) };
    },
  };
}
