import type { DeltaCallback } from "@tessary/model-protocols";
import type {
  ChapterAcceptance,
  ConversationMessage,
  ConversationRequest,
  GenerateTextPayload,
  ModelFallback,
  SlotAssignment,
  TaskModelSlot,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import type { ToolResult } from "./tool";

// The agent package knows neither the model gateway, nor the configuration files, nor the story's tool handlers. The
// main process installs these functions at start-up, in this order.

/** The gateway's text generation. It streams when `onDelta` is given. */
export type GenerateTextFunction = (
  payload: AgentGeneratePayload,
  signal: AbortSignal,
  callbacks?: { onDelta?: DeltaCallback; onFallback?: (notice: ModelFallback) => void },
) => Promise<TextGenerationResponse>;

/** The pictures are still pointers to files: the gateway reads them. */
export interface AgentGeneratePayload extends Omit<GenerateTextPayload, "request"> {
  request: Omit<ConversationRequest, "messages"> & { messages: readonly AgentPayloadMessage[] };
}

/** Tool results also name their tool, for providers that tell the conversation in words. */
export type AgentPayloadMessage =
  | Exclude<ConversationMessage, { role: "tool" }>
  | (Extract<ConversationMessage, { role: "tool" }> & { toolName: string });

/** The model that the author gave to a kind of work, if any. */
export type TaskSlotResolver = (slot: TaskModelSlot) => SlotAssignment | undefined;

/** The author's choice of how full the window may get. */
export type ContextPolicyProvider = () => ContextPolicy | undefined;
export interface ContextPolicy {
  redlinePercent?: number;
}

/**
 * Writes an accepted text into the chapter of its episode, which it makes when there is none; a text without a word only
 * makes the chapter. It has written nothing when it throws.
 */
export type LandChapter = (
  projectPath: string,
  accepted: ChapterAcceptance,
  options?: LandingOptions,
) => Promise<LandedChapter>;

export interface LandingOptions {
  /** The ledgers were brought up to this very text before it landed. */
  isReadBack?: boolean;
}

export interface LandedChapter {
  chapterId: string;
  /** From the project folder on. */
  path: string;
  /** All of the file. */
  text: string;
}

/** Runs a tool whose handler lives in the main process. A handler's own refusals come back as results. */
export type ToolExecutor = (
  toolId: string,
  parameters: unknown,
  context: { projectDir: string; sessionId: string; abort: AbortSignal },
) => Promise<ToolResult>;
