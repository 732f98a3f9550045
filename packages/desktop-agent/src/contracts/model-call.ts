import type { DeltaCallback } from "@tessary/model-protocols";
import type {
  FallbackTraceEntry,
  GenerateFallbackEntry,
  GenerationFinishReason,
  GenerationLane,
  GenerationUsage,
  ModelFallback,
  ModelRef,
  ReasoningBlock,
  SessionMessage,
  ThinkingControl,
  ToolCallResult,
} from "@tessary/shared-contracts";
import type { ToolDefinition } from "./tool";

/** The one way in which agents, children and chapter runs call a model. */
export type GenerateFunction = (call: GenerateCall) => Promise<GenerateReply>;

export interface GenerateCall extends GenerateOptions {
  messages: readonly SessionMessage[];
  systemPrompt: string;
  tools: readonly ToolDefinition[];
  abort: AbortSignal;
  cacheConfig?: CacheConfig;
}

/** The two texts that go ahead of the messages, each as an exchange of its own. */
export interface CacheConfig {
  pinnedContent?: string;
  compactedSummary?: string;
}

export interface GenerateOptions {
  /** Without one the gateway chooses. */
  modelRef?: ModelRef;
  /** Without one the model thinks as its vendor likes. */
  thinking?: ThinkingControl;
  temperature?: number;
  maxTokens?: number;
  lane?: GenerationLane;
  /** The logical conversation, for providers that keep it. */
  sessionKey?: string;
  /** What the usage ledger counts the call under. */
  taskType?: string;
  sessionId?: string;
  /** Asks for marks of the prompt cache. */
  cacheControl?: boolean;
  fallbacks?: readonly GenerateFallbackEntry[];
  /** With it the answer is streamed. */
  onDelta?: DeltaCallback;
  onFallback?: (notice: ModelFallback) => void;
}

export interface GenerateReply {
  content: string;
  toolCalls?: ToolCallResult[];
  finishReason: GenerationFinishReason;
  reasoning?: string;
  reasoningSignature?: string;
  reasoningBlocks?: ReasoningBlock[];
  /** The words with which the model declined to answer. */
  refusal?: string;
  usage?: GenerationUsage;
  /** The model that answered, where the gateway tells. */
  modelRef?: ModelRef;
  fallbackTrace?: FallbackTraceEntry[];
}

/** One model call without tools that turns a conversation into a shorter text. */
export type Summarizer = (
  messages: readonly SessionMessage[],
  systemPrompt: string,
  abort: AbortSignal,
) => Promise<{ content: string }>;
