import { randomUUID } from "node:crypto";
import type { DeltaCallback } from "@tessary/model-protocols";
import type { SessionMessage } from "@tessary/shared-contracts";
import { errorMessage, isAbortError } from "@tessary/shared-contracts";
import type { ChainModelDependencies } from "../contracts/chapter-chain";
import type { GenerateReply } from "../contracts/model-call";
import { loadAgentPrompt, renderTask } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";

export const MAX_ATTEMPTS = 2;

/** A piece of an answer as it arrives. Each attempt is a message of its own. */
export interface ModelPiece {
  messageId: string;
  channel: "text" | "reasoning";
  delta: string;
}

export interface JsonCallDependencies extends ChainModelDependencies {
  /** With it the answers are streamed. */
  onDelta?: (piece: ModelPiece) => void;
}

export interface JsonQuestion<Reply> {
  /** Names the prompt file. */
  role: string;
  variables: Readonly<Record<string, string | null | undefined>>;
  /** Throws when the reply is not acceptable; the model is then told why and asked once more. */
  parse: (content: string) => Reply;
  /** Names the members expected, behind "纯 JSON 对象" in the correction. */
  expected?: string;
  /** Who asks, at the head of the log lines. */
  subject: string;
  nodeId: string;
}

export type JsonAnswer<Reply> = { ok: true; reply: Reply } | { ok: false; error: string };

/** Asks a role's prompt for one JSON reply. Only an abort is thrown; a call or a reply that failed twice is an answer. */
export async function askForJson<Reply>(
  dependencies: JsonCallDependencies,
  { role, variables, parse, expected, subject, nodeId }: JsonQuestion<Reply>,
): Promise<JsonAnswer<Reply>> {
  const { system, userTemplate } = await loadAgentPrompt(role);
  const messages = [promptMessage(renderTask(userTemplate, variables))];
  let error = "";
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    let answer: GenerateReply | undefined;
    try {
      answer = await callModel(dependencies, system, messages);
      return { ok: true, reply: parse(answer.content) };
    } catch (thrown) {
      if (isAbortError(thrown)) throw thrown;
      error = errorMessage(thrown);
      logger.warn({ nodeId, role, attempt, err: error }, `${subject}: attempt failed`);
      if (answer) messages.push(promptMessage(correction(error, expected)));
    }
  }
  return { ok: false, error };
}

export function promptMessage(content: string): SessionMessage {
  return { id: randomUUID(), role: "user", content, createdAt: Date.now() };
}

/** The failed reply itself is not repeated to the model. */
function correction(error: string, expected = ""): string {
  return `你上次的输出无法解析为有效 JSON（错误：${error}）。请只输出符合契约的纯 JSON 对象${expected}，不要包含任何解释文字、markdown 代码围栏或多余内容。`;
}

/** One question without tools, and one answer. */
export function callModel(
  { generate, modelRef, thinking, taskType, fallbacks, signal, onDelta }: JsonCallDependencies,
  systemPrompt: string,
  messages: readonly SessionMessage[],
) {
  return generate({
    messages: [...messages],
    systemPrompt,
    tools: [],
    abort: signal ?? new AbortController().signal,
    modelRef,
    thinking,
    taskType,
    ...(fallbacks?.length && { fallbacks }),
    ...(onDelta && { onDelta: asOneMessage(onDelta) }),
  });
}

/** Gives all pieces of one answer the same message id. The arguments of tool calls are nothing to read along. */
export function asOneMessage(onPiece: (piece: ModelPiece) => void, messageId: string = randomUUID()): DeltaCallback {
  return ({ type, delta }) => {
    if (type !== "tool") onPiece({ messageId, channel: type, delta });
  };
}
