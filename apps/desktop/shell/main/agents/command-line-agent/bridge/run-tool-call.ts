/*
 * Takes a tool call that the agent makes over the bridge through a fixed series of gates and turns
 * whatever happens into an outcome. The call needs a session that is not aborted, a tool on that
 * session's face, the permission check and, for auto-apply, the self-review gate. Only then does
 * it run, either as a local tool or through the dispatcher. Outcomes decided by one of the last
 * three gates carry its name in `gate`; aborts and failed runs carry none. The session is shared
 * state: a local tool that activates a skill changes what later calls are checked against.
 */
import {
  AUTO_APPLY_SELF_REVIEW_MESSAGE,
  assertToolAllowed,
  enforceAutoApplyTier,
  getLocalToolDefinition,
  mendArguments,
  readActiveSkillMetadata,
  type SkillExecutor,
  shouldGateAutoApply,
  type ToolDefinition,
  toolRegistry,
} from "@tessary/desktop-agent";
import { errorMessage, isRecord } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { ToolDispatcher } from "../../tool-handlers/tool-dispatcher";
import type { BridgeCallOutcome, BridgeSession } from "./bridge-session";

export interface BridgeToolCallNeeds {
  toolDispatcher: Pick<ToolDispatcher, "handleToolExecute">;
  log: Pick<Logger, "info" | "warn">;
}

/** Runs one call of the agent with the system's own tools, within what the session allows. It never throws. */
export type ExecuteBridgeToolCall = (
  session: BridgeSession,
  toolId: string,
  args: unknown,
) => Promise<BridgeCallOutcome>;

export function createBridgeToolCalls({ toolDispatcher, log }: BridgeToolCallNeeds): ExecuteBridgeToolCall {
  return async function executeBridgeToolCall(session, toolId, args) {
    const { sessionId, projectDir, permissionMode, abortController } = session;
    if (abortController.signal.aborted) return { ok: false, error: "会话已被用户中止，本次工具调用不再执行" };
    // A tool that exists but is not on the face gets the same refusal as an unknown one, so the
    // agent cannot tell them apart.
    const tool = session.faceNames.has(toolId) && toolRegistry.get(toolId);
    if (!tool) {
      log.warn({ sessionId, tool: toolId }, "[agy-bridge] 面外工具调用拒绝");
      return { ok: false, error: `工具 ${toolId} 不在本次会话可用的工具面内`, gate: "face" };
    }
    // Read anew at each call, because runLocalTool may have replaced both since the last one.
    const { activeSkillAllowedTools, activeSkillPermission } = session;
    try {
      assertToolAllowed({ tool, sessionMode: permissionMode, activeSkillAllowedTools, activeSkillPermission });
    } catch (error) {
      log.warn({ sessionId }, `[agy-bridge] 权限闸拒绝：${errorMessage(error)}`);
      return { ok: false, error: errorMessage(error), gate: "policy" };
    }

    // Arguments that are no object, such as null, count as an empty one. The gate below must judge
    // the parameters after mending and tier enforcement, since those are the ones that run.
    const given = mendArguments(tool.parameters, isRecord(args) ? args : {});
    const params = enforceAutoApplyTier(tool, given, permissionMode, activeSkillPermission);
    if (shouldGateAutoApply(tool, params)) {
      log.info({ sessionId, tool: toolId }, "autoApply self-review gate: intercepted (bridge lane)");
      const metadata = { bridgeGate: "self-review" };
      // The tool has not run, yet this is `ok: true`: the agent gets the message as the tool's
      // output and not as an error.
      return { ok: true, output: AUTO_APPLY_SELF_REVIEW_MESSAGE, metadata, gate: "self-review" };
    }

    const localTool = getLocalToolDefinition(toolId);
    try {
      // The `await` matters: without it a rejection would pass by the catch below and the returned
      // promise would reject.
      if (localTool) return await runLocalTool(localTool, session, params);
      const abort = abortController.signal;
      const { output, metadata } = await toolDispatcher.handleToolExecute({
        toolId,
        params,
        projectDir,
        sessionId,
        abort,
      });
      return { ok: true, output, ...(metadata && { metadata }) };
    } catch (error) {
      const subject = localTool ? "本地工具执行失败" : "工具执行失败";
      log.warn({ sessionId, tool: toolId }, `[agy-bridge] ${subject}：${errorMessage(error)}`);
      return { ok: false, error: errorMessage(error) };
    }
  };

  async function runLocalTool(
    tool: ToolDefinition,
    session: BridgeSession,
    params: unknown,
  ): Promise<BridgeCallOutcome> {
    const { sessionId, projectDir: projectPath, abortController, emitChainEvent, emitChildEvent } = session;
    // Called before the run and again once its promise settles, even on failure, so a long tool
    // leaves the session active as of its end.
    const touch = () => {
      session.lastActivityAt = Date.now();
    };
    touch();
    const { output, metadata } = await tool
      .execute(params, {
        sessionId,
        projectPath,
        abort: abortController.signal,
        skillExecutor: skillExecutorOf(session),
        spawnDepth: 0,
        emitChainEvent,
        emitChildEvent,
      })
      .finally(touch);
    const skill = readActiveSkillMetadata(metadata);
    // A skill without a tool list leaves the earlier limits in place. With one, both fields change
    // together, so the permission of an earlier skill never stays beside the list of a new one.
    if (skill?.allowedTools) {
      session.activeSkillAllowedTools = skill.allowedTools;
      session.activeSkillPermission = skill.permission;
    }
    return { ok: true, output, ...(metadata && { metadata }) };
  }

  /** Many tools do without it. */
  function skillExecutorOf({ sessionId, agentRuntime }: BridgeSession): SkillExecutor | undefined {
    // A failing runtime costs the tool only its skill executor, not the whole call.
    try {
      return agentRuntime?.();
    } catch (error) {
      log.warn({ sessionId }, `[agy-bridge] agentRuntime 取件失败，skillExecutor 省略：${errorMessage(error)}`);
      return undefined;
    }
  }
}
