import type { DeltaCallback } from "@tessary/model-protocols";
import type {
  GenerateTextPayload,
  SlotAssignment,
  TaskModelSlot,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import type { ModelFallback } from "./stream-events";
import type { ToolResult } from "./tool";

// The agent package knows neither the model gateway, nor the configuration files, nor the story's tool handlers. The
// main process installs these functions at start-up, in this order.

/** The gateway's text generation. It streams when `onDelta` is given. */
export type GenerateTextFunction = (
  payload: AgentGeneratePayload,
  signal: AbortSignal,
  callbacks?: { onDelta?: DeltaCallback; onFallback?: (notice: ModelFallback) => void },
) => Promise<TextGenerationResponse>;

/** The gateway's payload, save that images are still pointers to files: the gateway reads them. */
export interface AgentGeneratePayload extends Omit<GenerateTextPayload, "request"> {
  request: Omit<GenerateTextPayload["request"], "messages"> & { messages: readonly AgentPayloadMessage[] };
}

type GatewayMessage = GenerateTextPayload["request"]["messages"][number];
export type AgentPayloadMessage =
  | Exclude<GatewayMessage, { role: "user" } | { role: "tool" }>
  | { role: "tool"; toolCallId: string; toolName: string; content: string }
  | { role: "user"; content: string | AgentPayloadPart[] };

export type AgentPayloadPart =
  | { type: "text"; text: string }
  | { type: "image"; image: { path: string; b64hash: string; projectPath?: string } };

/** The model that the author gave to a kind of work, if any. */
export type TaskSlotResolver = (slot: TaskModelSlot) => SlotAssignment | undefined;

/** The author's choice of how full the window may get. */
export type ContextPolicyProvider = () => ContextPolicy | undefined;
export interface ContextPolicy {
  redlinePercent?: number;
}

/** Runs a tool whose handler lives in the main process. A handler's own refusals come back as results. */
export type ToolExecutor = (
  toolId: string,
  parameters: unknown,
  context: { projectDir: string; sessionId: string; abort: AbortSignal },
) => Promise<ToolResult>;
