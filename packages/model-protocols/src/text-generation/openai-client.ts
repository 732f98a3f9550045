/*
 * Carries a chat call over the OpenAI-compatible protocol, either whole or as a stream. Both ways
 * build the same body and gather the answer in an `OpenAiReply`, whose `result` is asked for only
 * after everything has been read, because it also flushes text that the splitter still holds.
 */
import type { TextGenerationResponse } from "@tessary/shared-contracts";
import type { DeltaCallback } from "../delta-callback";
import { type ChatCall, type ChatProtocol, receiveAnswer, requestAnswer } from "./chat-exchange";
import { buildOpenAiBody } from "./openai-body";
import { OpenAiReply } from "./openai-reply";
import { StreamedAnswer } from "./streamed-answer";

const OPENAI: ChatProtocol = {
  protocol: "openai-compatible",
  name: "OpenAI-compatible",
  path: "/chat/completions",
  closingEvent: "a finish part",
  endMark: "[DONE]",
  beginsWithAnyEvent: false,
};

export async function generateOpenAiText(call: ChatCall): Promise<TextGenerationResponse> {
  const reply = new OpenAiReply(new StreamedAnswer());
  // A reply without choices throws here, so it never becomes an empty answer.
  reply.readWhole(await requestAnswer(OPENAI, call, buildOpenAiBody(call)));
  return reply.result(call.model.modelId);
}

export async function openAiStreamAttempt(call: ChatCall, onDelta: DeltaCallback): Promise<TextGenerationResponse> {
  // Before the rest, so that the author's extra fields can take it back for an endpoint that does not know it.
  const body = { stream_options: { include_usage: true }, ...buildOpenAiBody(call) };
  const reply = await receiveAnswer(OPENAI, call, body, onDelta, (answer) => new OpenAiReply(answer));
  return reply.result(call.model.modelId);
}
