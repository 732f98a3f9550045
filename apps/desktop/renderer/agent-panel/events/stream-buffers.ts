import type { StreamedPiece } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import type { AgentMessage } from "../records";
import { type ChildScope, childTagPrefix } from "./child-tag";
import { type EventPlace, isInView } from "./event-place";
import { createFlushTimer } from "./flush-timer";
import {
  changeShownMessages,
  placeOf,
  withoutPlaceholders,
  withPlaceholder,
  withSettled,
  withStreamingTool,
} from "./placeholders";

/** An answer that is being written, as far as it has arrived. */
interface Stream {
  sessionId: string;
  projectPath?: string;
  messageId: string;
  /** Of a child agent. */
  tag?: string;
  text: string;
  reasoning: string;
  toolName?: string;
  lastPieceAt: number;
}

/** A child agent that answers in its parent's conversation. */
export interface ChildSpeaker extends ChildScope {
  childSessionId: string;
}

export const STREAM_STALL_MS = 60_000;

/**
 * By speaker: a leader says one thing at a time, and so does each child agent. Goes on filling while another conversation
 * is in view, so that the author finds no hole in the text on coming back.
 */
const streams = new Map<string, Stream>();
const timer = createFlushTimer(() => streams.size === 0, flushStreamBuffers);

/** A skill has the session of whoever called it, so that its name belongs to the key. */
const speakerOf = (sessionId: string, child?: ChildSpeaker): string =>
  child ? `${childTagPrefix(child)} ${child.childSessionId}` : sessionId;

export function bufferStreamDelta(place: EventPlace, piece: StreamedPiece, child?: ChildSpeaker): void {
  const { messageId, channel, delta, toolName } = piece;
  const stream = streamOf(place, messageId, child);
  stream.lastPieceAt = Date.now();
  if (channel === "text") stream.text += delta;
  else if (channel === "reasoning") stream.reasoning += delta;
  else if (toolName && toolName !== stream.toolName) {
    stream.toolName = toolName;
    changeShownMessages(place, (messages) => withStreamingTool(messages, messageId, toolName));
  }
}

/** Shows a child agent from its start; its first words take over. */
export function ensureChildStartedPlaceholder(place: EventPlace, child: ChildSpeaker): void {
  streamOf(place, `child-start:${child.childSessionId}`, child);
}

/** The speaker's stream for this message. Whatever it was saying before is given up. */
function streamOf(place: EventPlace, messageId: string, child: ChildSpeaker | undefined): Stream {
  const { store, sessionId, projectPath } = place;
  const speaker = speakerOf(sessionId, child);
  const current = streams.get(speaker);
  if (current?.messageId === messageId) return current;

  const tag = child && childTagPrefix(child);
  const stream: Stream = { sessionId, projectPath, messageId, tag, text: "", reasoning: "", lastPieceAt: Date.now() };
  streams.set(speaker, stream);
  timer.start(store);
  changeShownMessages(place, (messages) =>
    withPlaceholder(current ? withoutPlaceholders(messages, current.messageId) : messages, messageId, tag ?? ""),
  );
  return stream;
}

/** The finished answer takes the place of what was streamed. */
export function settleStreamPlaceholder(place: EventPlace, settled: AgentMessage, child?: ChildSpeaker): void {
  const speaker = speakerOf(place.sessionId, child);
  const current = streams.get(speaker);
  const isOther = current && current.messageId !== settled.id;
  if (isOther && current.text && isCallAlone(settled)) {
    // The command-line agent calls tools in the middle of an answer. What it has said comes back below the call.
    current.toolName = undefined;
  } else {
    streams.delete(speaker);
    timer.stopWhenIdle();
  }
  changeShownMessages(place, (messages) =>
    withSettled(isOther ? withoutPlaceholders(messages, current.messageId) : messages, settled),
  );
}

const isCallAlone = ({ content, toolCalls = [] }: AgentMessage): boolean => !content && toolCalls.length > 0;

/** Writes what has arrived into the list in view, at once for all streams. */
export function flushStreamBuffers(store: AppStore): void {
  const now = Date.now();
  const inView = [...streams.values()].filter((stream) => isInView({ store, ...stream }));
  store.setState((state) => {
    const agentMessages = inView.reduce((messages, stream) => withStreamed(messages, stream, now), state.agentMessages);
    return agentMessages === state.agentMessages ? state : { agentMessages };
  });
}

function withStreamed(messages: AgentMessage[], stream: Stream, now: number): AgentMessage[] {
  const { messageId, tag, text, reasoning, toolName, lastPieceAt } = stream;
  const content = tag && text ? `${tag} ${text}` : (tag ?? text);
  const at = placeOf(messages, messageId);
  const shown = messages[at];
  if (!shown) {
    // The author was elsewhere, and the list was read anew.
    if (!content && !reasoning) return messages;
    const revived: AgentMessage = { id: messageId, role: "assistant", content, streaming: true, createdAt: now };
    if (reasoning) revived.reasoning = reasoning;
    if (toolName) revived.streamingToolName = toolName;
    return [...messages, revived];
  }
  const { stalled, ...others } = shown;
  const isStalled = now - lastPieceAt >= STREAM_STALL_MS;
  const isSame =
    content === shown.content && (!reasoning || reasoning === shown.reasoning) && isStalled === (stalled ?? false);
  if (!shown.streaming || isSame) return messages;
  return messages.with(at, {
    ...others,
    content,
    ...(reasoning && { reasoning }),
    ...(isStalled && { stalled: true }),
  });
}

/** The conversation's run has ended: nothing of it is being written any more. */
export function purgeSessionStreams(place: EventPlace): void {
  forgetSessionStreams(place.sessionId);
  changeShownMessages(place, (messages) => withoutPlaceholders(messages));
}

export function forgetSessionStreams(sessionId: string): void {
  for (const [speaker, stream] of streams) if (stream.sessionId === sessionId) streams.delete(speaker);
  timer.stopWhenIdle();
}
