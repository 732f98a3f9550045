import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { type JsonValue, jsonValueSchema } from "../record-rules/json-value";
import { limitedText } from "../text/limited-text";
import { apiKeyFormRefine } from "./key-entry-rules";
import { modelDefaultsSchema, pricingSchema } from "./model-defaults";
import { type ModelProtocol, modelCapabilitySchema, modelProtocolSchema, modelRefSchema } from "./model-reference";
import { taskModelRecordSchema } from "./task-model-slots";

export const KEY_TIMEOUT_SECONDS_RANGE = { min: 1, max: 86_400 } as const;

export const customHeaderNameSchema = z.string().regex(/^[A-Za-z0-9_-]+$/);
export const customHeaderValueSchema = limitedText(8192, "custom header values are capped at 8192 characters").regex(
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what this rule keeps out
  /^[^\u0000-\u001f\u007f]*$/,
  "custom header values must not contain control characters (CR/LF corrupt the wire format)",
);

export const discoveredModelSchema = z.object({
  id: nonEmptyText,
  capability: modelCapabilitySchema,
  /** The display name. */
  alias: nonEmptyText,
  enabled: z.boolean(),
  defaults: modelDefaultsSchema.optional(),
  /** Merged into the request body after everything else, so its values win. */
  extraBody: z.record(z.string(), jsonValueSchema).optional(),
  pricing: pricingSchema.optional(),
});
export type DiscoveredModel = z.infer<typeof discoveredModelSchema>;

/** "localhost:11434" is an address too, one whose protocol is called "localhost". */
const ADDRESS_HINT = "地址要以 http:// 或 https:// 开头，例如 http://localhost:11434 或 https://api.example.com/v1";

export const apiKeyConfigSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText,
  protocol: modelProtocolSchema.default("openai-compatible"),
  baseUrl: z.url({ protocol: /^https?$/, error: ADDRESS_HINT }).optional(),
  apiKey: z.string().optional(),
  cliExecutable: nonEmptyText.optional(),
  customHeaders: z.record(customHeaderNameSchema, customHeaderValueSchema).optional(),
  timeoutSeconds: z.number().int().min(KEY_TIMEOUT_SECONDS_RANGE.min).max(KEY_TIMEOUT_SECONDS_RANGE.max).optional(),
  streamingDisabled: z.boolean().optional(),
  /** Despite its name, true turns the check of the server's certificate off. */
  verifySsl: z.boolean().optional(),
});

export const apiKeyEntryObjectSchema = apiKeyConfigSchema.extend({ models: z.array(discoveredModelSchema) });
export const apiKeyEntrySchema = apiKeyEntryObjectSchema.superRefine(apiKeyFormRefine(false));
export type ApiKeyEntry = z.infer<typeof apiKeyEntrySchema>;

const modelChoices = {
  embeddingModel: modelRefSchema.optional(),
  rerankModel: modelRefSchema.optional(),
  visionModel: modelRefSchema.optional(),
  taskModels: taskModelRecordSchema.optional(),
};

export const modelConfigSchema = z.object({
  keys: z.array(apiKeyEntrySchema),
  ...modelChoices,
  /** The task preset applied last. Saving by hand drops it. */
  activePreset: nonEmptyText.optional(),
});
export type ModelConfig = z.infer<typeof modelConfigSchema>;

/** What the settings page sends: an empty key text keeps the stored credential. */
export const modelConfigSaveSchema = z.object({
  keys: z.array(apiKeyEntryObjectSchema.extend({ apiKey: z.string() }).superRefine(apiKeyFormRefine(true))),
  ...modelChoices,
});
export type ModelConfigSave = z.infer<typeof modelConfigSaveSchema>;

/** What the pages get to see: the configuration with every credential left empty, ready to be sent back. */
export type RedactedModelConfig = ModelConfigSave & Pick<ModelConfig, "activePreset">;

/** The ways in which model families take their thinking controls. */
export type ThinkingKind =
  | "glm-forced-effort"
  | "glm-forced-basic"
  | "glm-dynamic-effort"
  | "glm-dynamic-basic"
  | "kimi-k3"
  | "kimi-k2"
  | "kimi-k27-forced"
  | "deepseek-v4"
  | "claude-forced"
  | "claude-5"
  | "claude-4x"
  | "claude-budget"
  | "gemini"
  | "openai-o"
  | "gpt5";

/** Sizes in tokens. A model that only the author knows may have just one of them. */
export interface ModelLimits {
  contextWindow?: number;
  maxOutputTokens?: number;
}

/** A model reference joined with its key and the catalogue: all that a protocol client needs for a call. */
export interface ResolvedModel {
  keyId: string;
  modelId: string;
  protocol: ModelProtocol;
  /** Empty for the command-line agent, like `apiKey`. */
  baseUrl: string;
  apiKey: string;
  capability: z.infer<typeof modelCapabilitySchema>;
  thinkingKind?: ThinkingKind;
  limits?: ModelLimits;
  vision?: true;
  cliExecutable?: string;
  customHeaders?: Record<string, string>;
  extraBody?: Record<string, JsonValue>;
  defaultTemperature?: number;
  defaultTopP?: number;
  defaultFrequencyPenalty?: number;
  defaultPresencePenalty?: number;
  timeoutSeconds?: number;
  /** True turns the check of the server's certificate off. */
  verifySsl?: boolean;
  streamingDisabled?: boolean;
}
