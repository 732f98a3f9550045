/*
 * Turns a call of the agent runtime into a gateway request and the gateway's answer into a reply.
 * The gateway function is held in module state and has to be set before the first call.
 */
import type { ModelRef } from "@tessary/shared-contracts";
import type { GenerateCall, GenerateReply } from "../contracts/model-call";
import type { GenerateTextFunction } from "../contracts/production-functions";
import { messagesToPayload } from "./request-payload";

/** Leaves the choice to the gateway. */
export const AUTOMATIC_MODEL: ModelRef = { keyId: "default", modelId: "default" };

let generateText: GenerateTextFunction | undefined;

export function setGenerateTextFn(generate: GenerateTextFunction): void {
  generateText = generate;
}

/** The one model call of the agent runtime. The gateway's failures reach the caller unchanged. */
export async function generate(call: GenerateCall): Promise<GenerateReply> {
  if (!generateText) throw new Error("generateText not initialized — call setGenerateTextFn first");
  const { modelRef = AUTOMATIC_MODEL, fallbacks, onDelta, onFallback } = call;
  // Empty texts become undefined, and a session id of spaces does too. Temperature and maxTokens
  // pass unchanged, so a 0 is kept.
  const payload = {
    ref: modelRef,
    request: {
      ...messagesToPayload(call),
      model: modelRef.modelId,
      temperature: call.temperature,
      maxTokens: call.maxTokens,
      thinking: call.thinking,
      lane: call.lane,
      sessionKey: call.sessionKey || undefined,
      taskType: call.taskType || undefined,
      sessionId: call.sessionId?.trim() || undefined,
      cacheControl: call.cacheControl || undefined,
    },
    ...(fallbacks?.length && { fallbacks: [...fallbacks] }),
  };
  // Without a listener the gateway gets no callbacks object at all, rather than one with empty
  // fields.
  const callbacks = onDelta || onFallback ? { onDelta, onFallback } : undefined;
  // The gateway's model name is dropped, its text becomes the content, and a missing finish reason
  // counts as "stop".
  const { model: _, text, finishReason = "stop", ...rest } = await generateText(payload, call.abort, callbacks);
  return { ...rest, content: text, finishReason };
}
