/*
 * Gets an answer from an Anthropic endpoint, whole or as a stream. Both ways build the same body
 * and end in an AnthropicReply, which collects the blocks and gives the result. They differ in who
 * feeds it: here readWhole takes the finished message, while receiveAnswer is handed a reader for
 * the stream.
 */
import type { TextGenerationResponse } from "@tessary/shared-contracts";
import type { DeltaCallback } from "../delta-callback";
import { requestedAnthropicThinkingOn, warnZenThinkingStripOnce } from "../thinking/thinking-controls";
import { textField } from "../transport/read-reply";
import { buildAnthropicBody } from "./anthropic-body";
import { AnthropicReply } from "./anthropic-reply";
import { type ChatCall, type ChatProtocol, receiveAnswer, requestAnswer } from "./chat-exchange";
import { StreamedAnswer } from "./streamed-answer";

const ANTHROPIC: ChatProtocol = {
  protocol: "anthropic-compatible",
  name: "Anthropic",
  path: "/messages",
  closingEvent: "message_stop",
  beginsWithAnyEvent: true,
};

export async function generateAnthropicText(call: ChatCall): Promise<TextGenerationResponse> {
  const message = await requestAnswer(ANTHROPIC, call, buildAnthropicBody(call));
  const reply = new AnthropicReply(new StreamedAnswer());
  reply.readWhole(message);
  warnOfMissingThinking(call, reply);
  // A whole message can name the model that answered; the configured id stands in if it does not.
  return reply.result(textField(message, "model") ?? call.model.modelId);
}

export async function anthropicStreamAttempt(call: ChatCall, onDelta: DeltaCallback): Promise<TextGenerationResponse> {
  const body = buildAnthropicBody(call);
  const reply = await receiveAnswer(ANTHROPIC, call, body, onDelta, (answer) => new AnthropicReply(answer));
  warnOfMissingThinking(call, reply);
  return reply.result(call.model.modelId);
}

function warnOfMissingThinking({ model, request }: ChatCall, reply: AnthropicReply): void {
  // Makes sense only once the reply has been read, since showsThinking is false until reasoning
  // arrives.
  if (!reply.showsThinking && requestedAnthropicThinkingOn(model, request)) warnZenThinkingStripOnce(model);
}
