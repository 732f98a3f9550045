import { randomUUID } from "node:crypto";
import { areOversized, parseToolArguments } from "@tessary/model-protocols";
import {
  errorMessage,
  parseJson,
  type SessionMessage,
  type StoredToolResult,
  type ToolCallResult,
} from "@tessary/shared-contracts";
import type { GenerateReply } from "../contracts/model-call";
import type { ToolContext, ToolDefinition } from "../contracts/tool";
import { logger } from "../runs/logger";
import { mendArguments } from "../tools/mend-arguments";
import {
  AUTO_APPLY_SELF_REVIEW_MESSAGE,
  assertToolAllowed,
  enforceAutoApplyTier,
  shouldGateAutoApply,
  type ToolPolicy,
} from "../tools/tool-policy";

export interface ToolCallOutcome {
  message: SessionMessage;
  /** The tool ends the run. */
  terminal?: boolean;
}

interface ToolStep {
  /** All of the run. Which of them the model may call at the moment says the policy. */
  tools: readonly ToolDefinition[];
  policy: ToolPolicy;
  context: ToolContext;
  /** Why its arguments were taken away. */
  fault?: string;
}

/** Why a call can not be run as it came: half a chapter must not be written as a whole one. */
export function argumentFault(call: ToolCallResult, finishReason: GenerateReply["finishReason"]): string | undefined {
  if (areOversized(call.arguments)) return "这次调用的内容太长，或嵌套太深，没有执行。请拆成几次调用。";
  if (finishReason !== "length" || parseJson(call.arguments) !== undefined) return undefined;
  return "这次调用没有写完，就到了一次回答的长度上限，所以没有执行。请一次少写一些，分几次完成。";
}

/** Runs one call of a model. It never fails: whatever goes wrong is the call's result, for the model to read. */
export async function runToolCall(
  call: ToolCallResult,
  { tools, policy, context, fault }: ToolStep,
): Promise<ToolCallOutcome> {
  const answer = (output: string, metadata?: Record<string, unknown>) => toolMessage(call, output, metadata);

  if (fault) return { message: answer(`Error: ${fault}`) };
  const tool = tools.find(({ id }) => id === call.name);
  if (!tool) return { message: answer(`Error: tool "${call.name}" not found`) };
  try {
    assertToolAllowed({ tool, ...policy });
  } catch (refusal) {
    return { message: answer(`Error: ${errorMessage(refusal)}`) };
  }

  try {
    const { sessionMode, activeSkillPermission } = policy;
    const requested = mendArguments(tool.parameters, readArguments(call));
    const parameters = enforceAutoApplyTier(tool, requested, sessionMode, activeSkillPermission);
    if (parameters !== requested) {
      const entry = { tool: call.name, mode: sessionMode ?? "suggest" };
      logger.info(entry, "autoApply tier enforcement: non-auto mode, autoApply forced to false (CR-002)");
    }
    if (shouldGateAutoApply(tool, parameters)) {
      logger.info({ tool: call.name }, "autoApply self-review gate: intercepted");
      return { message: answer(AUTO_APPLY_SELF_REVIEW_MESSAGE) };
    }
    const { output, metadata, terminal } = await tool.execute(parameters, context);
    return { message: answer(output, metadata), terminal };
  } catch (error) {
    logger.error({ tool: call.name, err: errorMessage(error) }, "tool execution failed");
    return { message: answer(`Error: ${errorMessage(error)}`) };
  }
}

export function toolMessage(
  { id, name }: ToolCallResult,
  output: string,
  metadata?: Record<string, unknown>,
): SessionMessage {
  const result: StoredToolResult = { toolCallId: id, toolName: name, output, ...(metadata && { metadata }) };
  return { id: randomUUID(), role: "tool", content: output, toolResults: [result], createdAt: Date.now() };
}

/** Repairs the call itself as well: it stays in the conversation, and whoever reads it there expects JSON. */
function readArguments(call: ToolCallResult): unknown {
  const parameters = parseToolArguments(call.arguments);
  if (parseJson(call.arguments) === undefined) call.arguments = JSON.stringify(parameters);
  return parameters;
}
