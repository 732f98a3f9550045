import type { AgentMessage } from "../records";
import { type EventPlace, isInView } from "./event-place";

/** Changes the list in view, if it is this conversation's. The store stays as it is when the list does. */
export function changeShownMessages(place: EventPlace, change: (messages: AgentMessage[]) => AgentMessage[]): void {
  if (!isInView(place)) return;
  place.store.setState((state) => {
    const agentMessages = change(state.agentMessages);
    return agentMessages === state.agentMessages ? state : { agentMessages };
  });
}

/** An answer that is still being written is at the end of the list or near it. */
export const placeOf = (messages: readonly AgentMessage[], messageId: string): number =>
  messages.findLastIndex(({ id }) => id === messageId);

export const withPlaceholder = (messages: AgentMessage[], id: string, content: string): AgentMessage[] =>
  placeOf(messages, id) >= 0
    ? messages
    : [...messages, { id, role: "assistant", content, streaming: true, createdAt: Date.now() }];

/** Finished answers stay. */
export const withoutPlaceholders = (messages: AgentMessage[], messageId?: string): AgentMessage[] => {
  const isPlaceholder = ({ id, streaming }: AgentMessage) => !!streaming && (messageId ?? id) === id;
  return messages.some(isPlaceholder) ? messages.filter((message) => !isPlaceholder(message)) : messages;
};

export function withStreamingTool(messages: AgentMessage[], messageId: string, toolName: string): AgentMessage[] {
  const at = placeOf(messages, messageId);
  const message = messages[at];
  if (!message?.streaming || message.streamingToolName === toolName) return messages;
  return messages.with(at, { ...message, streamingToolName: toolName });
}

/** The finished answer in the place of its placeholder, and from the same time. */
export function withSettled(messages: AgentMessage[], settled: AgentMessage): AgentMessage[] {
  const message = { ...settled, streaming: false };
  const at = placeOf(messages, settled.id);
  const placeholder = messages[at];
  return placeholder ? messages.with(at, { ...message, createdAt: placeholder.createdAt }) : [...messages, message];
}
