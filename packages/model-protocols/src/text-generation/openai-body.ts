/*
 * Turns a request into the JSON body of the chat completions protocol. Messages are converted one
 * by one, with the system text gathered in front, and the body is then changed in a fixed order:
 * thinking controls, the name of the cap, the author's extra fields. Fields without a value stay
 * undefined and vanish when the body is written as JSON.
 */
import type { GenerationMessage, GenerationPart, ResolvedModel } from "@tessary/shared-contracts";
import { mergeExtraBody } from "../thinking/extra-body";
import { applyThinkingControls, REASONING_CONTENT_KINDS, type RequestBody } from "../thinking/thinking-controls";
import type { ChatRequest } from "./chat-exchange";
import { acceptedToolName, UNFINISHED } from "./history-rules";
import { requestTools, systemText } from "./request-fields";
import { parseToolArguments } from "./tool-arguments";

/** The body of a chat completions request. Without a cap, the provider sets the limit of the answer. */
export function buildOpenAiBody({ model, request, cap }: ChatRequest): RequestBody {
  // The match is anchored at the start: "gpt-5.2" counts, "gpt-5-chat-latest" does not, nor does
  // an id with a prefix before the name.
  const isReasoningModel = /^(o1|o3|o4-mini|gpt-5(?!-chat))/.test(model.modelId);
  const system = systemText(request);
  // System messages come back undefined and drop out here, since `systemText` has already gathered
  // them.
  const messages = request.messages.flatMap((message) => wireMessage(message, model) ?? []);
  const body: RequestBody = {
    model: model.modelId,
    messages: system ? [{ role: isReasoningModel ? "developer" : "system", content: system }, ...messages] : messages,
    tools: requestTools(request),
    max_tokens: cap,
    // These models refuse a request that carries any of the four.
    ...(!isReasoningModel && {
      temperature: request.temperature,
      top_p: model.defaultTopP,
      frequency_penalty: model.defaultFrequencyPenalty,
      presence_penalty: model.defaultPresencePenalty,
    }),
  };
  applyThinkingControls(body, model, request.thinking);
  // Renamed before the extra fields are merged, so a `max_tokens` among those keeps its name.
  if (isReasoningModel || model.thinkingKind === "kimi-k3") {
    body.max_completion_tokens = body.max_tokens;
    delete body.max_tokens;
  }
  mergeExtraBody(body, model.extraBody ?? {});
  return body;
}

function wireMessage(message: GenerationMessage, { thinkingKind }: ResolvedModel): object | undefined {
  switch (message.role) {
    case "system":
      return undefined;
    case "user":
      return {
        role: "user",
        content: typeof message.content === "string" ? message.content : message.content.map(wirePart),
      };
    case "tool":
      return { role: "tool", tool_call_id: message.toolCallId, content: message.content };
    case "assistant": {
      // Blank text beside a tool call is sent as it is; only an answer with neither gets the
      // placeholder.
      const isEmpty = !message.content.trim() && !message.toolCalls?.length;
      const wantsReasoning = thinkingKind !== undefined && REASONING_CONTENT_KINDS.has(thinkingKind);
      return {
        role: "assistant",
        content: isEmpty ? UNFINISHED : message.content,
        reasoning_content: (wantsReasoning && message.reasoning_content) || undefined,
        tool_calls: message.toolCalls?.length
          ? message.toolCalls.map(({ id, name, arguments: input }) => ({
              id,
              type: "function",
              function: { name: acceptedToolName(name), arguments: JSON.stringify(parseToolArguments(input)) },
            }))
          : undefined,
      };
    }
  }
}

function wirePart(part: GenerationPart): object {
  if (part.type === "text") return { type: "text", text: part.text };
  const { mimeType, b64Json } = part.image;
  return { type: "image_url", image_url: { url: `data:${mimeType};base64,${b64Json}` } };
}
