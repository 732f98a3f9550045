import {
  type ConversationPart,
  givenFields,
  groupByKey,
  type MessageImage,
  type SessionMessage,
  type StoredToolResult,
  type ToolCallResult,
  type ToolFunction,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { SUMMARY_PAIR_ACK, summaryPairText } from "../context/summary-pair";
import { estimateTokens } from "../context/token-budget";
import type { GenerateCall } from "../contracts/model-call";
import type { AgentPayloadMessage } from "../contracts/production-functions";
import type { ToolDefinition } from "../contracts/tool";
import { logger } from "../runs/logger";

type Conversation = Pick<GenerateCall, "messages" | "systemPrompt" | "tools" | "cacheConfig" | "sessionId">;

const MISSING_RESULT = "Tool call interrupted — no result was recorded.";

/** A conversation as the model gateway takes it. */
export function messagesToPayload({ messages, systemPrompt, tools, cacheConfig, sessionId }: Conversation): {
  messages: AgentPayloadMessage[];
  tools?: ToolFunction[];
} {
  const { declaredIds, resultOf } = pairCallsWithResults(messages);
  const placed = new Set(resultOf.values());

  const answerFor = (call: ToolCallResult): AgentPayloadMessage => {
    const result = resultOf.get(call);
    if (result) return resultPayload(result);
    const { id, name } = call;
    logger.debug({ sessionId: sessionId ?? "unknown", toolCallId: id }, "tool call without a result gets a stub");
    return { role: "tool", toolCallId: id, toolName: name, content: MISSING_RESULT };
  };

  const payloadOf = (message: SessionMessage): AgentPayloadMessage[] => {
    const { role, content, toolCalls = [], toolResults = [], images = [] } = message;
    if (role === "assistant") {
      // In the order of the calls, which is all that tells two of one id apart.
      return [assistantPayload(message), ...toolCalls.filter(({ id }) => id).map(answerFor)];
    }
    if (role === "tool") {
      return toolResults
        .filter((result) => declaredIds.has(result.toolCallId) && !placed.has(result))
        .map(resultPayload);
    }
    return [images.length > 0 ? { role, content: buildImagesParts(content, images) } : { role, content }];
  };

  return {
    messages: [
      { role: "system", content: systemPrompt },
      ...precedingExchanges(cacheConfig ?? {}),
      ...messages.flatMap(payloadOf),
    ],
    tools: tools.length > 0 ? tools.map(toolFunction) : undefined,
  };
}

/** They come first and change seldom, so that providers can keep this part of the prompt. */
export function precedingExchanges({ pinnedContent, compactedSummary }: NonNullable<Conversation["cacheConfig"]>) {
  const exchanges: ({ role: "user"; content: string } | { role: "assistant"; content: string })[] = [];
  if (pinnedContent) {
    exchanges.push(
      { role: "user", content: `[Pinned Context]\n${pinnedContent}` },
      { role: "assistant", content: "Acknowledged." },
    );
  }
  if (compactedSummary) {
    exchanges.push(
      { role: "user", content: summaryPairText(compactedSummary) },
      { role: "assistant", content: SUMMARY_PAIR_ACK },
    );
  }
  return exchanges;
}

/**
 * Providers refuse a call without a result, and a result without its call. A run that was stopped leaves the one, a
 * compaction the other. Ids may come back, so that a result belongs to the last answer before it that has its id; of two
 * calls with one id in that answer, the first result belongs to the first.
 */
function pairCallsWithResults(messages: readonly SessionMessage[]) {
  const declaredIds = new Set<string>();
  const resultOf = new Map<ToolCallResult, StoredToolResult>();
  const openCalls = new Map<string, ToolCallResult[]>();
  for (const { role, toolCalls = [], toolResults = [] } of messages) {
    if (role === "assistant") {
      for (const [id, calls] of groupByKey(toolCalls, (call) => call.id)) {
        if (!id) continue;
        declaredIds.add(id);
        openCalls.set(id, calls);
      }
    } else if (role === "tool") {
      for (const result of toolResults) {
        const call = openCalls.get(result.toolCallId)?.shift();
        if (call) resultOf.set(call, result);
      }
    }
  }
  return { declaredIds, resultOf };
}

function resultPayload({ toolCallId, toolName, output }: StoredToolResult): AgentPayloadMessage {
  return { role: "tool", toolCallId, toolName, content: output };
}

function assistantPayload(message: SessionMessage): AgentPayloadMessage {
  const { content, toolCalls, reasoning, reasoningSignature, reasoningBlocks } = message;
  return {
    role: "assistant",
    content,
    ...(toolCalls?.length && { toolCalls }),
    ...(reasoning && { reasoning_content: reasoning }),
    ...givenFields({ reasoningSignature, reasoningBlocks }),
  };
}

/**
 * The gateway reads the image files and gives each model what it can take. Providers refuse an empty text beside them.
 */
export function buildImagesParts(content: string, images: readonly MessageImage[]): ConversationPart[] {
  const parts: ConversationPart[] = content.trim() ? [{ type: "text", text: content }] : [];
  for (const { path, b64hash, projectPath } of images) {
    parts.push({ type: "image", image: { path, b64hash, ...(projectPath && { projectPath }) } });
  }
  return parts;
}

const toolFunctions = new WeakMap<ToolDefinition, ToolFunction>();

/** Rendered once a tool: doing it for all of them takes longer than a frame, and every request carries them. */
export function toolFunction(tool: ToolDefinition): ToolFunction {
  const known = toolFunctions.get(tool);
  if (known) return known;
  const { id, description, parameters } = tool;
  const rendered: ToolFunction = {
    type: "function",
    function: { name: id, description, parameters: parameterSchema(parameters) },
  };
  toolFunctions.set(tool, rendered);
  return rendered;
}

/** What the tools add to every request. */
export function estimateToolTokens(tools: readonly ToolDefinition[]): number {
  return tools.reduce((tokens, tool) => tokens + estimateTokens(JSON.stringify(toolFunction(tool))), 0);
}

function parameterSchema(parameters: z.ZodType): object {
  const { $schema: _, ...schema } = z.toJSONSchema(parameters, {
    target: "draft-7",
    io: "input",
    override({ jsonSchema }) {
      // The bounds that every integer has in this language tell a model nothing.
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
    },
  });
  return schema;
}
