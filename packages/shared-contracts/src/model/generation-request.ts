import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { modelRefSchema, thinkingControlSchema } from "./model-reference";

const positiveInteger = z.number().int().positive();
/** A label of the caller's; an empty one says nothing and is left out. */
const label = z.string().transform((text) => text || undefined);

export const imageInputSchema = z.object({ b64Json: nonEmptyText, mimeType: nonEmptyText });
export type ImageInput = z.infer<typeof imageInputSchema>;

export const generationPartSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("text"), text: nonEmptyText }),
  z.object({ type: z.literal("image"), image: imageInputSchema }),
]);
export type GenerationPart = z.infer<typeof generationPartSchema>;

/** A tool call as the model made it; `arguments` is JSON text. */
export const toolCallResultSchema = z.object({ id: z.string(), name: z.string(), arguments: z.string() });
export type ToolCallResult = z.infer<typeof toolCallResultSchema>;

/**
 * One block of a model's signed thinking, readable or sealed. Within a tool loop it has to go back as it came and where
 * it stood, which is told in characters of the answer's text and in tool calls.
 */
export const reasoningBlockSchema = z
  .discriminatedUnion("type", [
    z.object({ type: z.literal("thinking"), thinking: z.string(), signature: nonEmptyText }),
    z.object({ type: z.literal("redacted_thinking"), data: nonEmptyText }),
  ])
  .and(z.object({ charactersBefore: countFromZero, callsBefore: countFromZero }));
export type ReasoningBlock = z.infer<typeof reasoningBlockSchema>;

export const generationMessageSchema = z.discriminatedUnion("role", [
  z.object({ role: z.literal("system"), content: z.string() }),
  z.object({ role: z.literal("user"), content: z.union([z.string(), z.array(generationPartSchema).min(1)]) }),
  z.object({
    role: z.literal("assistant"),
    content: z.string(),
    toolCalls: z.array(toolCallResultSchema).optional(),
    /** Earlier reasoning, for providers that want it back on later turns. The name is theirs. */
    reasoning_content: z.string().optional(),
    /** Signature of a signed reasoning block; it must go back unchanged within a tool loop. */
    reasoningSignature: z.string().optional(),
    /** All signed reasoning of the message, where it is more than one block at the start. */
    reasoningBlocks: z.array(reasoningBlockSchema).optional(),
  }),
  z.object({ role: z.literal("tool"), toolCallId: z.string(), content: z.string() }),
]);
export type GenerationMessage = z.infer<typeof generationMessageSchema>;

export const toolFunctionSchema = z.object({
  type: z.literal("function"),
  function: z.object({ name: z.string(), description: z.string().optional(), parameters: z.unknown() }),
});
export type ToolFunction = z.infer<typeof toolFunctionSchema>;

/** Token counts as the provider reported them. An absent counter was not reported; it never stands for zero. */
export const generationUsageSchema = z.object({
  promptTokens: countFromZero.optional(),
  completionTokens: countFromZero.optional(),
  totalTokens: countFromZero.optional(),
  thinkingTokens: countFromZero.optional(),
  cacheReadTokens: countFromZero.optional(),
});
export type GenerationUsage = z.infer<typeof generationUsageSchema>;

export const generationFinishReasonSchema = z.enum(["stop", "length", "content_filter", "tool_use", "other"]);
export type GenerationFinishReason = z.infer<typeof generationFinishReasonSchema>;

/** "dialogue": the author waits on the reply. "background": nobody does. */
export const generationLaneSchema = z.enum(["dialogue", "background"]);
export type GenerationLane = z.infer<typeof generationLaneSchema>;

export const textGenerationRequestSchema = z.object({
  model: nonEmptyText,
  messages: z.array(generationMessageSchema).min(1),
  temperature: z.number().min(0).max(2).optional(),
  maxTokens: positiveInteger.optional(),
  tools: z.array(toolFunctionSchema).optional(),
  thinking: thinkingControlSchema.optional(),
  lane: generationLaneSchema.optional(),
  /** The logical conversation, so that a provider with resident sessions sends only the new turn. */
  sessionKey: label.optional(),
  /** Task slot or pipeline that makes the call; the usage ledger shows it. */
  taskType: label.optional(),
  /** The agent session, for the usage ledger. */
  sessionId: z.string().trim().pipe(label).optional(),
  /** Asks for prompt-cache marks on the system text and the last message, where the protocol knows them. */
  cacheControl: z.boolean().optional(),
});
export type TextGenerationRequest = z.infer<typeof textGenerationRequestSchema>;

/** Why a model of a fallback chain was passed over. */
export const fallbackTraceEntrySchema = z.object({ keyId: z.string(), modelId: z.string(), reason: z.string() });
export type FallbackTraceEntry = z.infer<typeof fallbackTraceEntrySchema>;

export const textGenerationResponseSchema = z.object({
  model: z.string(),
  text: z.string(),
  reasoning: z.string().optional(),
  reasoningSignature: z.string().optional(),
  reasoningBlocks: z.array(reasoningBlockSchema).optional(),
  /** The words with which the model declined. They are no answer, so `text` does not hold them. */
  refusal: z.string().optional(),
  finishReason: generationFinishReasonSchema.optional(),
  usage: generationUsageSchema.optional(),
  toolCalls: z.array(toolCallResultSchema).optional(),
  /** The key and model that really served the reply, told whenever a fallback chain ran. */
  modelRef: modelRefSchema.optional(),
  fallbackTrace: z.array(fallbackTraceEntrySchema).min(1).optional(),
});
export type TextGenerationResponse = z.infer<typeof textGenerationResponseSchema>;

/** The next model to try; its own thinking replaces the request's. */
export const generateFallbackEntrySchema = z.object({
  ref: modelRefSchema,
  thinking: thinkingControlSchema.optional(),
});
export type GenerateFallbackEntry = z.infer<typeof generateFallbackEntrySchema>;

export const generateTextPayloadSchema = z.object({
  ref: modelRefSchema,
  request: textGenerationRequestSchema,
  fallbacks: z.array(generateFallbackEntrySchema).min(1).optional(),
});
export type GenerateTextPayload = z.infer<typeof generateTextPayloadSchema>;
