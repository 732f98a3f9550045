import type {
  ConversationPart,
  MessageImage,
  SessionMessage,
  ToolCallResult,
  ToolFunction,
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
  const { declaredIds, unanswered } = pairCallsWithResults(messages);

  const answerFor = ({ id, name }: ToolCallResult): AgentPayloadMessage => {
    logger.debug({ sessionId: sessionId ?? "unknown", toolCallId: id }, "tool call without a result gets a stub");
    return { role: "tool", toolCallId: id, toolName: name, content: MISSING_RESULT };
  };

  const payloadOf = (message: SessionMessage): AgentPayloadMessage[] => {
    const { role, content, toolCalls = [], toolResults = [], images = [] } = message;
    if (role === "assistant") {
      return [assistantPayload(message), ...toolCalls.filter((call) => unanswered.has(call)).map(answerFor)];
    }
    if (role === "tool") {
      return toolResults
        .filter(({ toolCallId }) => declaredIds.has(toolCallId))
        .map(({ toolCallId, toolName, output }) => ({ role, toolCallId, toolName, content: output }));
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
function precedingExchanges({ pinnedContent, compactedSummary }: NonNullable<Conversation["cacheConfig"]>) {
  const exchanges: AgentPayloadMessage[] = [];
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
 * compaction the other. Ids may come back, so that a result belongs to the last call of its id before it.
 */
function pairCallsWithResults(messages: readonly SessionMessage[]) {
  const declaredIds = new Set<string>();
  const unanswered = new Set<ToolCallResult>();
  const openCalls = new Map<string, ToolCallResult>();
  for (const { role, toolCalls = [], toolResults = [] } of messages) {
    if (role === "assistant") {
      for (const call of toolCalls) {
        if (!call.id) continue;
        declaredIds.add(call.id);
        unanswered.add(call);
        openCalls.set(call.id, call);
      }
    } else if (role === "tool") {
      for (const { toolCallId } of toolResults) {
        const call = openCalls.get(toolCallId);
        if (call) unanswered.delete(call);
        openCalls.delete(toolCallId);
      }
    }
  }
  return { declaredIds, unanswered };
}

function assistantPayload(message: SessionMessage): AgentPayloadMessage {
  const { content, toolCalls, reasoning, reasoningSignature } = message;
  return {
    role: "assistant",
    content,
    ...(toolCalls?.length && { toolCalls }),
    ...(reasoning && { reasoning_content: reasoning }),
    ...(reasoningSignature && { reasoningSignature }),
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
function toolFunction(tool: ToolDefinition): ToolFunction {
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
