import { errorMessage } from "@tessary/shared-contracts";
import { protocolDebugEnabled, summarizeMessagesForLog, truncateForLog } from "../debug-log";
import type { ChatCall } from "./chat-exchange";
import { requestTools, systemText } from "./request-fields";
import type { StreamedAnswer } from "./streamed-answer";

/** Tells what a stream was asked and how it went: every failure, and all of it while debugging is on. */
export function startStreamLog({ model, request, cap, context }: ChatCall, answer: StreamedAnswer) {
  const start = performance.now();
  const { temperature, thinking } = request;
  const system = systemText(request) ?? "";
  const messages = request.messages.filter((message) => message.role !== "system");
  /** Names only: schemas are long and always the same. */
  const tools = requestTools(request)?.map((tool) => tool.function.name) ?? [];

  const debug = (line: string, details: () => object) => {
    if (protocolDebugEnabled()) {
      console.log(`[model-protocols] ${line}`, JSON.stringify({ model: model.modelId, ...details() }));
    }
  };
  const times = () => ({
    firstContentMs: answer.begunAt === undefined ? null : Math.round(answer.begunAt - start),
    totalMs: Math.round(performance.now() - start),
  });

  debug("stream request →", () => ({
    lane: context.lane ?? "dialogue",
    maxOutputTokens: cap,
    temperature,
    thinking: thinking?.level ?? "auto",
    tools,
    systemChars: system.length,
    messages: messages.length,
    messageChars: messages.reduce((sum, { content }) => sum + textLength(content), 0),
  }));

  return {
    done: () =>
      debug("stream done", () => ({
        ...times(),
        textChars: answer.text.length,
        reasoningChars: answer.reasoning.length,
        toolCalls: answer.toolCallCount,
      })),
    failed: (error: unknown) =>
      console.warn(
        "[model-protocols] stream attempt failed",
        JSON.stringify({
          ...times(),
          sawContent: answer.begunAt !== undefined,
          error: errorMessage(error),
          request: {
            system: truncateForLog(system),
            messages: summarizeMessagesForLog(messages),
            tools,
            maxOutputTokens: cap,
            temperature,
            thinking,
          },
        }),
      ),
  };
}

function textLength(content: ChatCall["request"]["messages"][number]["content"]): number {
  return typeof content === "string" ? content.length : JSON.stringify(content).length;
}
