import { characterBoundary, type SessionMessage } from "@tessary/shared-contracts";

/**
 * Where the last `preserveLast` messages begin, or somewhat earlier: the kept part never begins with a tool message,
 * whose call would be missing.
 */
export function splitPoint(messages: readonly SessionMessage[], preserveLast: number): number {
  let split = Math.max(0, messages.length - preserveLast);
  while (split > 0 && messages[split]?.role === "tool") split--;
  return split;
}

/** One line per message, of what it says alone. */
export function plainTranscript(messages: readonly SessionMessage[]): string {
  return messages.map(({ role, content }) => `${role}: ${content}`).join("\n");
}

export function keepStart(text: string, chars: number): string {
  return text.slice(0, characterBoundary(text, Math.floor(chars)));
}

/** The text's beginning and end with a marker for what went between them. */
export function keepEnds(text: string, startChars: number, endChars: number, marker: string): string {
  const end = text.slice(characterBoundary(text, text.length - Math.floor(endChars)));
  return [keepStart(text, startChars), marker, end].join("\n");
}
