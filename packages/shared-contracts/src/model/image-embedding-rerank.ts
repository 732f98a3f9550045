/*
 * Zod schemas for image generation, embeddings and reranking, with the static types inferred from
 * them so that check and type cannot drift apart. Each request schema is nested in a payload
 * schema beside a `ref` that names the configured model. Responses are flat records, and
 * embeddings and reranking share one usage shape.
 */
import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { imageInputSchema } from "./generation-request";
import { modelRefSchema } from "./model-reference";

/**
 * Zero, negatives and fractions fail, so `n: 0` is refused; leaving the field out is the way to
 * state no number.
 */
const positiveInteger = z.number().int().positive();
/**
 * Each count is optional by itself, so an absent one means not reported rather than zero.
 */
const readUsageSchema = z.object({ promptTokens: countFromZero.optional(), totalTokens: countFromZero.optional() });

/** A request with `image` edits that image. */
export const imageGenerationRequestSchema = z.object({
  model: nonEmptyText,
  prompt: nonEmptyText,
  n: positiveInteger.optional(),
  size: z.string().optional(),
  quality: z.string().optional(),
  image: imageInputSchema.optional(),
  mask: imageInputSchema.optional(),
  background: z.string().optional(),
  outputFormat: z.string().optional(),
  /** In percent; only for formats that lose something. */
  outputCompression: z.number().int().min(0).max(100).optional(),
  moderation: z.string().optional(),
  /** Names the caller's own user to the provider. */
  user: z.string().optional(),
});
export type ImageGenerationRequest = z.infer<typeof imageGenerationRequestSchema>;

/**
 * No field is required, so even `{}` parses; a reader has to check which of the forms of the image
 * is there.
 */
export const generatedImageSchema = z.object({
  b64Json: z.string().optional(),
  url: z.string().optional(),
  mimeType: z.string().optional(),
  dataUrl: z.string().optional(),
  revisedPrompt: z.string().optional(),
});
export type GeneratedImage = z.infer<typeof generatedImageSchema>;

export const imageGenerationResponseSchema = z.object({ model: z.string(), images: z.array(generatedImageSchema) });
export type ImageGenerationResponse = z.infer<typeof imageGenerationResponseSchema>;

/**
 * Both an empty list and an empty text within it are refused, so each input has something to
 * embed.
 */
export const embeddingRequestSchema = z.object({ input: z.array(nonEmptyText).min(1) });
export type EmbeddingRequest = z.infer<typeof embeddingRequestSchema>;

/** One vector per input, in input order. */
export const embeddingResponseSchema = z.object({
  model: z.string(),
  embeddings: z.array(z.array(z.number())),
  usage: readUsageSchema.optional(),
});
export type EmbeddingResponse = z.infer<typeof embeddingResponseSchema>;

/**
 * Unlike embedding inputs, single documents may be empty strings; only the list must hold one.
 * `top_n` is not compared with the number of documents: 5 with two documents parses.
 */
export const rerankRequestSchema = z.object({
  query: z.string(),
  documents: z.array(z.string()).min(1),
  top_n: positiveInteger.optional(),
});
export type RerankRequest = z.infer<typeof rerankRequestSchema>;

/** One score per document, in the order of the request. */
export const rerankResultSchema = z.object({
  model: z.string(),
  scores: z.array(z.number()),
  usage: readUsageSchema.optional(),
});
export type RerankResponse = z.infer<typeof rerankResultSchema>;

/**
 * The image request has a `model` text of its own beside `ref`; in the embedding and rerank
 * payloads `ref` alone names the model.
 */
export const generateImagePayloadSchema = z.object({ ref: modelRefSchema, request: imageGenerationRequestSchema });
export type GenerateImagePayload = z.infer<typeof generateImagePayloadSchema>;

export const generateEmbeddingPayloadSchema = z.object({ ref: modelRefSchema, request: embeddingRequestSchema });
export type GenerateEmbeddingPayload = z.infer<typeof generateEmbeddingPayloadSchema>;

export const rerankPayloadSchema = z.object({ ref: modelRefSchema, request: rerankRequestSchema });
export type RerankPayload = z.infer<typeof rerankPayloadSchema>;
