import type { GenerationMessage } from "@tessary/shared-contracts";

// What providers refuse in a history is refused with every later message too, so nothing of it may reach them.

/** Stands for an answer that was stopped before its first word. */
export const UNFINISHED = "（没有写完）";

/** Models also call tools by names that no tool can have. */
export function acceptedToolName(name: string): string {
  return name.replace(/[^\w-]/g, "_").slice(0, 64) || "unknown";
}

/**
 * The same messages, in which every tool call has a well-formed id of its own. A conversation may have begun with a
 * provider that cares for neither. A result belongs to the last answer before it.
 */
export function withUniqueCallIds(messages: readonly GenerationMessage[]): GenerationMessage[] {
  const taken = new Set<string>();
  const open = new Map<string, string[]>();
  const uniqueId = (given: string): string => {
    let id = given;
    for (let count = taken.size; !/^[\w-]+$/.test(id) || taken.has(id); count++) id = `call_${count}`;
    taken.add(id);
    return id;
  };
  return messages.map((message) => {
    if (message.role === "tool") {
      return { ...message, toolCallId: open.get(message.toolCallId)?.shift() ?? message.toolCallId };
    }
    if (message.role !== "assistant" || !message.toolCalls) return message;
    open.clear();
    const toolCalls = message.toolCalls.map((call) => {
      const id = uniqueId(call.id);
      open.set(call.id, [...(open.get(call.id) ?? []), id]);
      return { ...call, id };
    });
    return { ...message, toolCalls };
  });
}
