import { keepUnchanged } from "../../store/creative-fields/keep-unchanged";
import type { AgentMessage } from "../records";

/** The stored conversation, in which everything that is shown already keeps its object and is not drawn again. */
export function adoptStoredMessages(shown: readonly AgentMessage[], stored: readonly AgentMessage[]): AgentMessage[] {
  const shownById = new Map(shown.map((message) => [message.id, message]));
  const sent = sentMessages(shown, stored, shownById);
  return stored.map((message) => {
    const known = shownById.get(message.id) ?? sent.get(message.id);
    if (!known) return message;
    const { settledHistory, references, content } = known;
    return keepUnchanged(known, {
      ...message,
      ...(settledHistory && { settledHistory }),
      // Stored, what the author pinned to a message is text ahead of their own words.
      ...(message.role === "user" && references && { references, content }),
    }) as AgentMessage;
  });
}

/** What the author has just sent, by the ids that the main process gave it. */
function sentMessages(
  shown: readonly AgentMessage[],
  stored: readonly AgentMessage[],
  shownById: ReadonlyMap<string, AgentMessage>,
): Map<string, AgentMessage> {
  const storedIds = new Set(stored.map(({ id }) => id));
  const ofAuthor = ({ role, kind }: AgentMessage) => role === "user" && kind === undefined;
  const sent = shown.filter((message) => ofAuthor(message) && !storedIds.has(message.id));
  const received = stored.filter((message) => ofAuthor(message) && !shownById.has(message.id));
  if (sent.length !== received.length) return new Map();
  return new Map(sent.map((message, place) => [received[place]?.id ?? "", message]));
}
