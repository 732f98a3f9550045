/*
 * Translates stored session messages for the agent in two passes. The first collects the ids of
 * all calls that have a result; the second maps the messages in order and keeps only those calls.
 * Roles other than user, assistant and tool yield nothing.
 */
import type { SessionMessage, ToolCallResult } from "@tessary/shared-contracts";

/** A conversation as the command-line agent is told it. */
export type WireMessage =
  | { role: "user"; content: string }
  | { role: "assistant"; content: string; toolCalls?: ToolCallResult[] }
  | { role: "tool"; toolCallId: string; content: string };

const OMITTED_IMAGE = "[图片附件：本通道暂不支持图片输入，已省略]";

/** Calls that were never answered are left out: a run that was stopped leaves them behind. */
export function sessionMessagesToWire(messages: readonly SessionMessage[]): WireMessage[] {
  const answeredIds = new Set(
    messages
      .filter(({ role }) => role === "tool")
      .flatMap(({ toolResults = [] }) => toolResults.map(({ toolCallId }) => toolCallId)),
  );
  return messages.flatMap(({ role, content, toolCalls = [], toolResults = [], images = [] }): WireMessage[] => {
    switch (role) {
      case "user":
        // Each image leaves one placeholder line: a text with two images becomes three parts.
        return [{ role, content: [content, ...images.map(() => OMITTED_IMAGE)].join("\n") }];
      case "assistant": {
        const answered = toolCalls
          .filter(({ id }) => answeredIds.has(id))
          .map(({ id, name, arguments: args }) => ({ id, name, arguments: args }));
        // The message stays even when all its calls are dropped; `toolCalls` is then absent, not
        // empty.
        return [{ role, content, ...(answered.length > 0 && { toolCalls: answered }) }];
      }
      case "tool":
        // One wire message for each result; the stored message's own `content` is not used.
        return toolResults.map(({ toolCallId, output }) => ({ role, toolCallId, content: output }));
      default:
        return [];
    }
  });
}
