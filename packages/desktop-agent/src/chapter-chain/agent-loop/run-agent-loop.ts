import { randomUUID } from "node:crypto";
import { isRetryableProtocolError, StreamInterruptedError } from "@tessary/model-protocols";
import {
  type ChainToolCall,
  cutText,
  errorMessage,
  givenFields,
  type SessionMessage,
  type ToolCallResult,
} from "@tessary/shared-contracts";
import { isContextOverflowSeamError } from "../../context/overflow-errors";
import type { GenerateReply } from "../../contracts/model-call";
import type { ToolContext, ToolDefinition } from "../../contracts/tool";
import { toolMessage } from "../../loop/tool-call";
import { estimateToolTokens } from "../../model-calls/request-payload";
import { throwIfAborted } from "../../runs/abort";
import { logger } from "../../runs/logger";
import { toolRegistry } from "../../tools/tool-registry";
import { asOneMessage, type JsonCallDependencies, promptMessage } from "../ask-for-json";
import { createLoopConversation, type LoopConversation, type LoopConversationSetting } from "./context-gate";
import { executeCallSafely, isFailedOutput, resolveTools, TOOL_ARG_SUMMARY_CAP } from "./loop-tools";

export const AGENT_LOOP_DEFAULT_MAX_CONSECUTIVE_ERROR_ROUNDS = 3;

export interface AgentLoopDeps extends JsonCallDependencies {
  /** Whose tool calls `onToolCall` is told of. */
  nodeId: string;
  /** The process's own registry when absent. */
  resolveTool?: (id: string) => ToolDefinition | undefined;
  /** The logical conversation, for providers that keep it. */
  sessionKey?: string;
  onFallback?: Parameters<JsonCallDependencies["generate"]>[0]["onFallback"];
  onToolCall?: (call: ChainToolCall) => void;
}

export interface AgentLoopConfig {
  toolIds: readonly string[];
  systemPrompt: string;
  /** Opens every request and is never summarised. */
  stablePrefix: readonly SessionMessage[];
  /** The agent is done once one of them stands in a reply. */
  stopMarkers: readonly string[];
  /** Model replies, at least one. */
  maxRounds: number;
  projectPath: string;
  contextWindowTokens?: number;
  redlinePercent?: number;
  calibration?: LoopConversationSetting["calibration"];
  maxConsecutiveErrorRounds?: number;
}

export interface AgentLoopInput {
  userPrompt: string;
  /** What earlier loops of the same node produced. */
  priorMessages?: readonly SessionMessage[];
}

export interface AgentLoopResult {
  /** "turn_end": the model neither called a tool nor wrote a marker. */
  status: "stopped" | "turn_end" | "consecutive_errors";
  /** The last reply. */
  content: string;
  /** What the loop added to the conversation. */
  messages: SessionMessage[];
  rounds: number;
}

export type AgentLoop = (input: AgentLoopInput) => Promise<AgentLoopResult>;

/** The model went on calling tools when its rounds were used up. */
export class ToolLoopFuseError extends Error {
  override readonly name = "ToolLoopFuseError";

  constructor(maxRounds: number) {
    super(`tool_loop_fuse: agent loop exceeded maxRounds=${maxRounds} without reaching stop marker`);
  }
}

/**
 * An agent inside a chapter run: it looks things up with its tools until it hands in its work. Unlike a session's agent
 * it stores nothing; the caller gets the messages and may begin the next loop with them.
 */
export function makeAgentLoop(deps: AgentLoopDeps, config: AgentLoopConfig): AgentLoop {
  return async ({ userPrompt, priorMessages = [] }) => {
    const { maxRounds, projectPath, stopMarkers } = config;
    const { maxConsecutiveErrorRounds = AGENT_LOOP_DEFAULT_MAX_CONSECUTIVE_ERROR_ROUNDS } = config;
    if (!Number.isInteger(maxRounds) || maxRounds < 1) {
      throw new Error(`makeAgentLoop: maxRounds must be a positive integer (got ${maxRounds})`);
    }
    const { signal = new AbortController().signal, resolveTool = (id) => toolRegistry.get(id) } = deps;
    const tools = resolveTools(config.toolIds, resolveTool);
    const context: ToolContext = { sessionId: "", projectPath, abort: signal };
    const toolTokens = estimateToolTokens([...tools.values()]);
    const conversation = createLoopConversation({ ...deps, ...config, signal, priorMessages, toolTokens });
    conversation.add(promptMessage(userPrompt));

    let errorRounds = 0;
    for (let rounds = 1; rounds <= maxRounds; rounds++) {
      throwIfAborted(signal);
      await conversation.fit();
      const { message, toolCalls } = await nextReply({ deps, config, tools, signal, conversation }, rounds);
      const { content } = message;
      const endWith = (status: AgentLoopResult["status"]) => {
        return { status, content, messages: conversation.produced(), rounds };
      };

      const hasMarker = stopMarkers.some((marker) => marker !== "" && content.includes(marker));
      if (toolCalls.length === 0) return endWith(hasMarker ? "stopped" : "turn_end");

      const hasSuccess = await runCalls(toolCalls, { deps, tools, context, conversation });
      throwIfAborted(signal);
      errorRounds = hasSuccess ? 0 : errorRounds + 1;
      if (errorRounds >= maxConsecutiveErrorRounds) {
        logger.warn({ rounds, errorRounds }, "makeAgentLoop: too many consecutive tool errors, breaking loop");
        return endWith("consecutive_errors");
      }
      if (hasMarker) return endWith("stopped");
    }
    throw new ToolLoopFuseError(maxRounds);
  };
}

interface Round {
  deps: AgentLoopDeps;
  config: AgentLoopConfig;
  tools: ReadonlyMap<string, ToolDefinition>;
  signal: AbortSignal;
  conversation: LoopConversation;
}

async function nextReply({ deps, config, tools, signal, conversation }: Round, round: number) {
  const { generate, modelRef, thinking, taskType, fallbacks, sessionKey, onFallback, onDelta } = deps;
  let id = randomUUID();
  const options = givenFields({
    modelRef,
    thinking,
    taskType,
    onFallback,
    sessionKey: sessionKey || undefined,
    fallbacks: fallbacks?.length ? fallbacks : undefined,
  });
  const ask = () =>
    generate({
      messages: conversation.messages(),
      systemPrompt: config.systemPrompt,
      tools: [...tools.values()],
      abort: signal,
      ...options,
      ...(onDelta && { onDelta: asOneMessage(onDelta, id) }),
    });

  let reply: GenerateReply;
  try {
    reply = await ask();
  } catch (error) {
    if (isContextOverflowSeamError(error)) conversation.cutForOverflow(error, round);
    // A connection lost in mid-sentence must not cost the chapter. Whoever reads along sees the text begin anew.
    else if (error instanceof StreamInterruptedError && isRetryableProtocolError(error)) id = randomUUID();
    else throw error;
    reply = await ask();
  }
  conversation.calibrate(reply.usage?.promptTokens);
  const { content, reasoning, reasoningSignature, reasoningBlocks } = reply;
  // Of its own, since arguments are put in order in place.
  const toolCalls = (reply.toolCalls ?? []).map((call) => ({ ...call }));
  const message: SessionMessage = {
    id,
    role: "assistant",
    content,
    ...(toolCalls.length > 0 && { toolCalls }),
    // Models that think refuse the results of their tool calls without the reasoning that led to the calls.
    ...givenFields({ reasoning, reasoningSignature, reasoningBlocks }),
    createdAt: Date.now(),
  };
  conversation.add(message);
  return { message, toolCalls };
}

/** One after another. Says whether any of them succeeded. */
async function runCalls(
  toolCalls: readonly ToolCallResult[],
  { deps, tools, context, conversation }: Pick<Round, "deps" | "tools" | "conversation"> & { context: ToolContext },
): Promise<boolean> {
  let hasSuccess = false;
  for (const call of toolCalls) {
    const output = await executeCallSafely(call, tools, context);
    if (!isFailedOutput(output)) hasSuccess = true;
    tellOfCall(deps, call, output);
    conversation.add(toolMessage(call, output));
  }
  return hasSuccess;
}

function tellOfCall({ nodeId, onToolCall }: AgentLoopDeps, call: ToolCallResult, output: string): void {
  try {
    onToolCall?.({
      nodeId,
      toolName: call.name,
      inputSummary: cutText(call.arguments, TOOL_ARG_SUMMARY_CAP),
      resultCount: output.length,
      status: isFailedOutput(output) ? "error" : "ok",
    });
  } catch (error) {
    logger.debug({ err: errorMessage(error) }, "makeAgentLoop: onToolCall failed (ignored)");
  }
}
