import type { GenerationMessage, GenerationPart } from "@tessary/shared-contracts";

export const CLI_OUTPUT_DIRECTIVE =
  "请直接以纯文本回应对话中的最后一条消息。不要调用任何工具，不要输出与回应无关的说明。";

/** With these the parts of a transcript begin. */
const CONTENT_MARKER_PREFIXES = [
  "【系统指令】",
  "【输出要求】",
  "【用户】",
  "【助手】",
  "【工具结果",
  "[助手工具调用 ",
  "[图片 ",
] as const;

export interface InstructionOptions {
  /** Null leaves it out; without the option, the one for plain text is taken. */
  outputDirective?: string | null;
}

type SpokenMessage = Exclude<GenerationMessage, { role: "system" }>;

export function splitSystemMessages(messages: readonly GenerationMessage[]) {
  const system: string[] = [];
  const rest: SpokenMessage[] = [];
  for (const message of messages) {
    if (message.role === "system") system.push(message.content);
    else rest.push(message);
  }
  return { system: system.join("\n\n"), messages: rest };
}

/** A conversation as the agent reads it: the instructions first, even when there are none, then one segment a message. */
export function buildTurnSegments(
  system: string,
  messages: readonly GenerationMessage[],
  options: InstructionOptions = {},
): string[] {
  return [composeInstructionBlock(system, options), ...messages.map(composeMessageSegment)];
}

export function composeInstructionBlock(system: string, { outputDirective }: InstructionOptions = {}): string {
  const directive = outputDirective === undefined ? CLI_OUTPUT_DIRECTIVE : outputDirective;
  const instructions = system.trim();
  return [instructions && `【系统指令】\n${instructions}`, directive && `【输出要求】\n${directive}`]
    .filter(Boolean)
    .join("\n\n");
}

export function composeMessageSegment(message: GenerationMessage): string {
  switch (message.role) {
    case "system":
      return composeInstructionBlock(message.content);
    case "user": {
      const { content } = message;
      return `【用户】\n${typeof content === "string" ? escapeCliMarkers(content) : content.map(partText).join("\n")}`;
    }
    case "assistant": {
      const calls = (message.toolCalls ?? []).map(
        (call) => `\n[助手工具调用 ${call.name}] ${escapeCliMarkers(call.arguments)}`,
      );
      return `【助手】\n${escapeCliMarkers(message.content)}${calls.join("")}`;
    }
    case "tool":
      return `【工具结果 ${message.toolCallId}】\n${escapeCliMarkers(message.content)}`;
  }
}

const partText = (part: GenerationPart): string =>
  part.type === "text" ? escapeCliMarkers(part.text) : `[图片 ${part.image.mimeType}：本通道不支持图片输入，已省略]`;

/** Keeps the text of a message from passing for the beginning of another one. */
export function escapeCliMarkers(text: string): string {
  return CONTENT_MARKER_PREFIXES.reduce((escaped, marker) => escaped.replaceAll(marker, `［${marker.slice(1)}`), text);
}

export const composeTurnText = (segments: readonly string[]): string => segments.join("\n\n");

/** One turn is one line, without its line feed. */
export const buildStdinLine = (turnText: string): string =>
  JSON.stringify({ event: "user", message: { content: turnText } });
