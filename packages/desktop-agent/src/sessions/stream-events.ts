import type { AssistantEventData, RuntimeEventPayload, SessionMessage, ToolEventData } from "@tessary/shared-contracts";

/** A finished answer as the window is told of it. Fields that the message lacks stay away. */
export function assistantEventData(message: SessionMessage): AssistantEventData {
  const { id, content, toolCalls, kind, reasoning } = message;
  return { id, content, toolCalls, ...(kind && { kind }), ...(reasoning && { reasoning }), ...batchStamp(message) };
}

export function toolEventData(message: SessionMessage): ToolEventData {
  return { id: message.id, results: message.toolResults ?? [], ...batchStamp(message) };
}

/** What the window hears of a stored message. A message of role "user" is read with the session. */
export function messageEvent(message: SessionMessage): RuntimeEventPayload<"assistant" | "tool"> | undefined {
  if (message.role === "assistant") return { type: "assistant", data: assistantEventData(message) };
  if (message.role === "tool") return { type: "tool", data: toolEventData(message) };
  return undefined;
}

function batchStamp({ batchId, batchKind }: SessionMessage): Pick<SessionMessage, "batchId" | "batchKind"> {
  return { ...(batchId && { batchId }), ...(batchKind && { batchKind }) };
}
