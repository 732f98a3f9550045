import type { ResolvedModel, TextGenerationResponse } from "@tessary/shared-contracts";
import type { DeltaCallback } from "../delta-callback";
import { anthropicFallbackCap } from "../request-limits/output-cap";
import { anthropicStreamAttempt, generateAnthropicText } from "./anthropic-client";
import type { ChatCall } from "./chat-exchange";
import { generateOpenAiText, openAiStreamAttempt } from "./openai-client";

/** What the protocols offer alike. Each call is one request. */
export interface ChatClient {
  generate(call: ChatCall): Promise<TextGenerationResponse>;
  stream(call: ChatCall, onDelta: DeltaCallback): Promise<TextGenerationResponse>;
  /** The cap to try after the endpoint refused `refusedCap`; none where the protocol can do without. */
  capAfterRefusal(refusal: unknown, refusedCap: number): number | undefined;
}

const anthropicClient: ChatClient = {
  generate: generateAnthropicText,
  stream: anthropicStreamAttempt,
  capAfterRefusal: anthropicFallbackCap,
};

const openAiClient: ChatClient = {
  generate: generateOpenAiText,
  stream: openAiStreamAttempt,
  capAfterRefusal: () => undefined,
};

export function chatClientOf({ protocol }: ResolvedModel): ChatClient {
  return protocol === "anthropic-compatible" ? anthropicClient : openAiClient;
}
