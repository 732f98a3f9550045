import type { AgentMessage } from "./records";

let lastAsked: readonly AgentMessage[] = [];
let lastAnswer: readonly AgentMessage[] = [];

/**
 * The messages that nobody is writing any more. The same list until another one is settled: while an answer grows, the
 * conversation is replaced several times a second, and what reads tool results need not look again.
 */
export function settledMessages(messages: readonly AgentMessage[]): readonly AgentMessage[] {
  if (messages === lastAsked) return lastAnswer;
  lastAsked = messages;
  const settled = messages.filter(({ streaming }) => !streaming);
  if (!sameItems(settled, lastAnswer)) lastAnswer = settled;
  return lastAnswer;
}

export const sameItems = (some: readonly unknown[], others: readonly unknown[]): boolean =>
  some.length === others.length && some.every((item, at) => item === others[at]);
