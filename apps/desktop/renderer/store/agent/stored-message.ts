import type { AgentMessage } from "../../agent-panel/records";

/**
 * The id under which the main process stores a message of the author that the window shows under an id of its own.
 * Answers have the same id on both sides and tell where a message stands. Nothing when its place is not certain.
 */
export function storedIdOf(
  messageId: string,
  shown: readonly AgentMessage[],
  stored: readonly AgentMessage[],
): string | undefined {
  const at = shown.findIndex(({ id }) => id === messageId);
  const storedPlaces = new Map(stored.map(({ id }, place) => [id, place]));
  const isShared = ({ id }: AgentMessage) => storedPlaces.has(id);
  const from = shown.slice(0, at).findLastIndex(isShared);
  const next = shown.slice(at).findIndex(isShared);
  const role = shown[at]?.role;
  // What the system adds in the author's name, such as notes on the project, has a kind.
  const isLike = (message: AgentMessage) => message.role === role && message.kind === undefined;

  const shownHere = shown.slice(from + 1, next < 0 ? undefined : at + next).filter(isLike);
  const storedFrom = from < 0 ? 0 : placeOf(shown[from]) + 1;
  const storedUntil = next < 0 ? undefined : placeOf(shown[at + next]);
  const storedHere = stored.slice(storedFrom, storedUntil).filter(isLike);
  if (storedHere.length !== shownHere.length) return undefined;
  return storedHere[shownHere.findIndex(({ id }) => id === messageId)]?.id;

  function placeOf(message: AgentMessage | undefined): number {
    return (message && storedPlaces.get(message.id)) ?? 0;
  }
}
