import type { AgentMessage } from "../records";
import { type MessageGroup, messagesOf } from "./group-messages";

/** What the views of single messages need to know of the whole conversation. */
export interface ConversationFacts {
  messages: readonly AgentMessage[];
  /** The tool calls that have a result. */
  resolvedToolCallIds: ReadonlySet<string>;
  /** Batch to the message that closes it. */
  reports: ReadonlyMap<string, string>;
  /** What the author said last. */
  lastRequest: AgentMessage | undefined;
  /** Nothing was said or done since. */
  isUnanswered: boolean;
}

export function conversationFacts(messages: readonly AgentMessage[]): ConversationFacts {
  const lastRequest = messages.findLast(isFromAuthor);
  return {
    messages,
    resolvedToolCallIds: new Set(
      messages.flatMap(({ toolResults }) => toolResults?.map(({ toolCallId }) => toolCallId) ?? []),
    ),
    reports: lastReportMessageByBatch(messages),
    lastRequest,
    isUnanswered: lastRequest !== undefined && lastRequest === messages.findLast(isForAuthor),
  };
}

const isReport = ({ role, batchKind, batchId }: AgentMessage): boolean =>
  role === "assistant" && batchKind === "report" && !!batchId;

export const lastReportMessageByBatch = (messages: readonly AgentMessage[]): ReadonlyMap<string, string> =>
  new Map(messages.filter(isReport).map(({ batchId = "", id }) => [batchId, id]));

/** The run loop speaks to the model in the author's place with these beginnings. */
const SYNTHETIC_USER_PREFIXES = [
  "Continue from where you left off.",
  "你停下来向用户呈现结果前，必须先调用 present_result 工具",
];

export const isSyntheticUserContent = (content: string | undefined): boolean =>
  SYNTHETIC_USER_PREFIXES.some((prefix) => content?.startsWith(prefix));

/** What the system itself says in the author's name, such as that a background task has ended, has a kind. */
const isFromAuthor = ({ role, kind, content }: AgentMessage): boolean =>
  role === "user" && kind === undefined && !isSyntheticUserContent(content);

/** Notes to the model are never shown. */
export const isForAuthor = ({ role, kind, content }: AgentMessage): boolean =>
  kind !== "session_state_note" && !(role === "user" && isSyntheticUserContent(content));

/** The place in the list from which on nothing comes from tools: only that can be cut off. */
export function plainTailStart(groups: readonly MessageGroup[]): number {
  const isPlain = ({ role, toolCalls, toolResults }: AgentMessage) =>
    role !== "tool" && !toolCalls?.length && !toolResults?.length;
  return 1 + groups.findLastIndex((group) => !messagesOf(group).every(isPlain));
}

const answeredCalls = new WeakMap<AgentMessage, ReadonlySet<string>>();
const NONE: ReadonlySet<string> = new Set();

/** Those of the message's own tool calls that have a result. The same object until there is another one. */
export function resolvedCallsOf(message: AgentMessage, resolved: ReadonlySet<string>): ReadonlySet<string> {
  const known = answeredCalls.get(message) ?? NONE;
  const own = (message.toolCalls ?? []).map(({ id }) => id).filter((id) => resolved.has(id));
  if (own.length === known.size) return known;
  const answered = new Set(own);
  answeredCalls.set(message, answered);
  return answered;
}
