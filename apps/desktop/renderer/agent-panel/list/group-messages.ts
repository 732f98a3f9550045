import { type ChildScope, childTagPrefix, parseChildTag } from "../events/child-tag";
import { isChildGroupDispatchActive } from "../events/session-memory";
import { toolIdOf } from "../labels/tool-summary";
import type { AgentMessage } from "../records";
import { sameItems } from "../settled-messages";

/** What stands in the list as one thing. */
export type MessageGroup = SingleMessage | ChildGroup | BatchMessages;

export interface SingleMessage {
  type: "single";
  message: AgentMessage;
}

/** Two messages or more that one child agent said in a row. */
export interface ChildGroup extends ChildScope {
  type: "child-group";
  messages: readonly AgentMessage[];
}

/** Messages in a row from the writing of one batch. */
export interface BatchMessages {
  type: "batch";
  batchId: string;
  messages: AgentMessage[];
}

export const messagesOf = (group: MessageGroup): readonly AgentMessage[] =>
  group.type === "single" ? [group.message] : group.messages;

/** The leader's closing report of a batch stands outside its groups. */
export function groupMessages(messages: readonly AgentMessage[]): MessageGroup[] {
  const groups: MessageGroup[] = [];
  let pending: AgentMessage[] = [];
  for (const message of messages) {
    const { batchId, batchKind } = message;
    if (!batchId || batchKind === "report") {
      pending.push(message);
      continue;
    }
    const last = groups.at(-1);
    if (pending.length === 0 && last?.type === "batch" && last.batchId === batchId) {
      last.messages.push(message);
      continue;
    }
    for (const group of groupChildTags(pending)) groups.push(group);
    pending = [];
    groups.push({ type: "batch", batchId, messages: [message] });
  }
  for (const group of groupChildTags(pending)) groups.push(group);
  return groups;
}

export function groupChildTags(messages: readonly AgentMessage[]): (SingleMessage | ChildGroup)[] {
  const groups: (SingleMessage | ChildGroup)[] = [];
  for (let at = 0; at < messages.length; ) {
    const message = messages[at] as AgentMessage;
    const group = childGroupAt(messages, at);
    groups.push(group ?? { type: "single", message });
    at += group?.messages.length ?? 1;
  }
  return groups;
}

function childGroupAt(messages: readonly AgentMessage[], start: number): ChildGroup | undefined {
  // Most messages have no tag, and all of them are asked several times a second.
  const tagAt = (at: number) =>
    messages[at]?.content.startsWith("[") ? parseChildTag(messages[at].content) : undefined;
  const first = tagAt(start);
  if (!first) return undefined;
  const { source, role, depth } = first;
  let end = start + 1;
  for (let tag = tagAt(end); tag?.source === source && tag.role === role && tag.depth === depth; tag = tagAt(end)) {
    end += 1;
  }
  return end - start > 1
    ? { type: "child-group", source, role, depth, messages: messages.slice(start, end) }
    : undefined;
}

/** A conversation with its groups, as they were when it last changed. */
export interface GroupedMessages {
  messages: readonly AgentMessage[];
  groups: readonly MessageGroup[];
}

/**
 * Groups a conversation that has mostly stayed the same: only what comes behind the first change is looked at. A group
 * that says the same as before is the same object, so that its view is not drawn anew.
 */
export function regroupMessages(messages: readonly AgentMessage[], last: GroupedMessages): GroupedMessages {
  let same = 0;
  while (same < messages.length && messages[same] === last.messages[same]) same += 1;
  let kept = last.groups.length;
  let start = last.messages.length;
  // The last group before the change may go on behind it.
  while (kept > 0 && start >= same) {
    kept -= 1;
    start -= sizeOf(last.groups[kept] as MessageGroup);
  }
  const fresh = groupMessages(messages.slice(start)).map((group, at) => {
    const before = last.groups[kept + at];
    return before && isSameGroup(group, before) ? before : group;
  });
  return { messages, groups: last.groups.slice(0, kept).concat(fresh) };
}

const sizeOf = (group: MessageGroup): number => (group.type === "single" ? 1 : group.messages.length);

function isSameGroup(group: MessageGroup, before: MessageGroup): boolean {
  if (group.type === "single") return before.type === "single" && group.message === before.message;
  // The messages say whose they are.
  return group.type === before.type && "messages" in before && sameItems(group.messages, before.messages);
}

export interface ChildAction {
  /** The tool messages so far. */
  step: number;
  toolName?: string;
}

/** How far a child agent has come, and the tool that it used last. */
export function childGroupAction(messages: readonly AgentMessage[]): ChildAction {
  const toolMessages = messages.filter(({ role }) => role === "tool");
  const toolName = toolMessages
    .map(({ toolResults }) => toolResults?.at(-1))
    .map((result) => result && toolIdOf(result))
    .findLast(Boolean);
  return { step: toolMessages.length, ...(toolName && { toolName }) };
}

export const hasLivePlaceholder = (messages: readonly AgentMessage[]): boolean =>
  messages.some(({ streaming }) => streaming);

export interface ChildActivity extends ChildAction {
  /** The child agents at work, each once. */
  roles: Pick<ChildScope, "source" | "role">[];
}

/** What the child agents of a conversation are doing right now. */
export function deriveChildActivity(
  messages: readonly AgentMessage[],
  leaderRunning = false,
): ChildActivity | undefined {
  const active: ChildGroup[] = [];
  for (let at = 0; at < messages.length; ) {
    const group = childGroupAt(messages, at);
    at += group?.messages.length ?? 1;
    const isActive =
      group && isChildGroupDispatchActive(childTagPrefix(group), hasLivePlaceholder(group.messages), leaderRunning);
    if (isActive) active.push(group);
  }
  const latest = active.at(-1);
  if (!latest) return undefined;
  const roles = new Map(active.map(({ source, role }) => [`${source}:${role}`, { source, role }]));
  return { roles: [...roles.values()], ...childGroupAction(latest.messages) };
}
