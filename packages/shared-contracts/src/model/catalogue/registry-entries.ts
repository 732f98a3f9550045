/*
 * Holds the ordered table of model families that gives a model id its capability, display name,
 * thinking kind and limits. Two small builders fill it while the module loads, one for groups that
 * share a capability and one for text families with extra facts. `matchRegistryEntry` scans it
 * from the top, and `resolveModelInfo` turns the entry found into the info for one model, without
 * the pattern. The image, video, rerank and embedding groups precede the text families, so
 * "gemini-2.5-flash-image-preview" is caught as an image model before "gemini-*" can take it.
 */
import type { ModelLimits, ThinkingKind } from "../model-configuration";
import type { ModelCapability } from "../model-reference";

/** What is known of a family of models by the ids that providers give them. */
export interface RegistryEntry {
  /** Matched against a whole model id, see `globMatch`. */
  pattern: string;
  /**
   * An id that no pattern takes is treated as "text", so a family with another capability has to
   * be listed to be told apart.
   */
  capability: ModelCapability;
  /**
   * Names the family, not one model: `buildAlias` adds what the id holds from the pattern's first
   * star on, so "gpt-4o*" turns "gpt-4o-mini" into "GPT-4o mini". An id with a slash shows the
   * part after its last slash instead.
   */
  alias: string;
  /**
   * Selects the entry in `THINKING_PROFILES` and the level map that `mapLevel` reads.
   */
  thinking?: ThinkingKind;
  /**
   * May be left out; `resolveModelInfoWithDefaults` can then still supply either number from the
   * author's settings.
   */
  limits?: ModelLimits;
  /** The whole family takes images. Without the mark, some of its models may. */
  vision?: true;
}

/**
 * Both arguments are plain numbers, so swapping them would still compile: the context window comes
 * first, the output ceiling second.
 */
const limits = (contextWindow: number, maxOutputTokens: number): ModelLimits => ({ contextWindow, maxOutputTokens });
/**
 * One object shared by several Claude entries. `infoFromEntry` copies only the outer level, so
 * writing to the limits of one resolved model would change them for all of these families.
 */
const claudeLimits = limits(1_048_576, 131_072);

/** The first entry that matches decides, so the special models of a family stand before the rest of it. */
export const REGISTRY_ENTRIES: readonly RegistryEntry[] = [
  ...families("image", {
    "dall-e-*": "DALL·E",
    "gpt-image-*": "GPT Image",
    "stable-diffusion-*": "Stable Diffusion",
    "sd-*": "SD",
    "sdxl-*": "SDXL",
    "flux*": "Flux",
    "midjourney*": "Midjourney",
    "playground-*": "Playground",
    "imagen-*": "Imagen",
    "gemini-*image*": "Gemini",
    "qwen-image*": "Qwen Image",
    "seedream*": "Seedream",
    "doubao-seedream*": "Seedream",
    "cogview*": "CogView",
    "kolors*": "Kolors",
    "hunyuan-image*": "Hunyuan Image",
    "wanx*": "Wanx",
  }),
  ...families("video", {
    "sora*": "Sora",
    "veo*": "Veo",
    "cogvideox*": "CogVideoX",
    "kling*": "Kling",
    "runway*": "Runway",
    "pika*": "Pika",
    "luma*": "Luma",
    "minimax-video*": "MiniMax Video",
    "wan-*": "Wan",
  }),
  // Before the embedding models, whose patterns take rerankers too.
  ...families("rerank", {
    "bge-reranker-*": "BGE Reranker",
    "jina-reranker*": "Jina Reranker",
    "*rerank*": "Reranker",
  }),
  ...families("embedding", {
    "text-embedding-*": "Text Embedding",
    "*embed*": "Embedding",
    "multilingual-e5*": "Multilingual E5",
    "e5-*": "E5",
    "bge-*": "BGE",
    "gte-*": "GTE",
    "m3e-*": "M3E",
    "voyage-*": "Voyage",
  }),
  textFamily("gpt-5*", "GPT-5", { thinking: "gpt5", limits: limits(400_000, 128_000) }),
  textFamily("gpt-4o*", "GPT-4o", { vision: true }),
  textFamily("gpt-4.1*", "GPT-4.1", { vision: true }),
  textFamily("gpt-4*", "GPT-4"),
  textFamily("gpt-3.5*", "GPT-3.5"),
  textFamily("o1*", "o1", { thinking: "openai-o" }),
  textFamily("o3*", "o3", { thinking: "openai-o", limits: limits(200_000, 100_000) }),
  textFamily("o4*", "o4", { thinking: "openai-o", limits: limits(200_000, 100_000), vision: true }),
  textFamily("claude-fable*", "Claude Fable", { thinking: "claude-forced", limits: claudeLimits, vision: true }),
  textFamily("claude-mythos*", "Claude Mythos", { thinking: "claude-forced", limits: claudeLimits, vision: true }),
  textFamily("claude-opus-5*", "Claude Opus 5", { thinking: "claude-5", limits: claudeLimits, vision: true }),
  textFamily("claude-sonnet-5*", "Claude Sonnet 5", { thinking: "claude-5", limits: claudeLimits, vision: true }),
  textFamily("claude-opus-4-8*", "Claude Opus 4.8", { thinking: "claude-4x", limits: claudeLimits, vision: true }),
  textFamily("claude-opus-4-7*", "Claude Opus 4.7", { thinking: "claude-4x", limits: claudeLimits, vision: true }),
  textFamily("claude-opus-4-5*", "Claude Opus 4.5", { thinking: "claude-budget", vision: true }),
  textFamily("claude-sonnet-4-5*", "Claude Sonnet 4.5", { thinking: "claude-budget", vision: true }),
  textFamily("claude-haiku-4-5*", "Claude Haiku 4.5", { thinking: "claude-budget", vision: true }),
  textFamily("claude-3-7*", "Claude 3.7", { thinking: "claude-budget", vision: true }),
  textFamily("claude-*", "Claude", { thinking: "claude-4x", vision: true }),
  textFamily("gemini-*", "Gemini", { thinking: "gemini", limits: limits(1_048_576, 65_536), vision: true }),
  textFamily("deepseek-*", "DeepSeek", { thinking: "deepseek-v4", limits: limits(1_048_576, 393_216) }),
  textFamily("kimi-k3*", "Kimi K3", { thinking: "kimi-k3", limits: limits(1_048_576, 1_048_576) }),
  textFamily("kimi-k2.7*", "Kimi K2.7", { thinking: "kimi-k27-forced", limits: limits(262_144, 32_768) }),
  textFamily("kimi-k2*", "Kimi K2", { thinking: "kimi-k2", limits: limits(262_144, 32_768) }),
  textFamily("qwen*vl*", "Qwen", { vision: true }),
  textFamily("qwen-*", "Qwen"),
  textFamily("glm-5.3*", "GLM 5.3", { thinking: "glm-forced-effort", limits: limits(1_048_576, 131_072) }),
  textFamily("glm-5.2*", "GLM 5.2", { thinking: "glm-dynamic-effort", limits: limits(1_048_576, 131_072) }),
  textFamily("glm-5.1*", "GLM 5.1", { thinking: "glm-dynamic-basic", limits: limits(204_800, 131_072) }),
  textFamily("glm-5-turbo*", "GLM 5 Turbo", { thinking: "glm-dynamic-basic" }),
  textFamily("glm-4.7*", "GLM 4.7", { thinking: "glm-forced-basic", limits: limits(204_800, 131_072) }),
  textFamily("glm-4.6*", "GLM 4.6", { thinking: "glm-dynamic-basic", limits: limits(204_800, 131_072) }),
  textFamily("glm-4.5v*", "GLM 4.5V", { thinking: "glm-forced-basic", vision: true }),
  textFamily("glm-*", "GLM", { thinking: "glm-dynamic-basic" }),
  textFamily("doubao-*vision*", "Doubao", { vision: true }),
  textFamily("yi-*", "Yi"),
  textFamily("mistral-*", "Mistral"),
  textFamily("llama-*", "Llama"),
  textFamily("command-*", "Command"),
];

/**
 * Entries built here carry no thinking kind, limits or vision mark; a family that needs one has to
 * be written as a full entry.
 */
function families(capability: ModelCapability, aliases: Record<string, string>): RegistryEntry[] {
  // `Object.entries` keeps the written order of such keys, and the lookup depends on it:
  // "bge-reranker-*" has to stay ahead of "*rerank*" for "bge-reranker-v2-m3" to be named "BGE
  // Reranker v2-m3".
  return Object.entries(aliases).map(([pattern, alias]) => ({ pattern, capability, alias }));
}

/**
 * Facts that are not passed stay absent as keys instead of being set to undefined. "gpt-4-turbo"
 * therefore resolves to a capability and an alias and nothing else.
 */
function textFamily(
  pattern: string,
  alias: string,
  known: Pick<RegistryEntry, "thinking" | "limits" | "vision"> = {},
): RegistryEntry {
  return { pattern, capability: "text", alias, ...known };
}
