import { hashOf } from "../../../ground/content-hash";
import { buildStdinLine, composeTurnText } from "./transcript";
import type { TurnSession } from "./turn-session";

/** How a conversation stands to what its process has been told. */
export type MirrorDecision =
  | { kind: "cold-start" }
  | { kind: "append"; prefixLength: number }
  | { kind: "diverge"; reason: "shrunk" | "prefix-mismatch" | "zero-tail" };

export const hashSegment = (segment: string): string => hashOf(segment);

export const hashSegments = (segments: readonly string[]): string[] => segments.map(hashSegment);

export function diffMirror(mirror: readonly string[] | undefined, incoming: readonly string[]): MirrorDecision {
  if (!mirror?.length) return { kind: "cold-start" };
  if (incoming.length < mirror.length) return { kind: "diverge", reason: "shrunk" };
  if (mirror.some((hash, index) => hash !== incoming[index])) return { kind: "diverge", reason: "prefix-mismatch" };
  // The same turn again: the process would answer its own answer.
  if (incoming.length === mirror.length) return { kind: "diverge", reason: "zero-tail" };
  return { kind: "append", prefixLength: mirror.length };
}

/**
 * Makes the process ready for the turn and answers the line that tells it what it does not know yet. Once that is
 * written, the hashes are committed to the session.
 */
export async function prepareStdinLine(
  session: Pick<TurnSession, "seenHashes" | "restart">,
  segments: readonly string[],
  hashes: readonly string[],
): Promise<string> {
  const decision = diffMirror(session.seenHashes, hashes);
  if (decision.kind === "diverge") await session.restart();
  const known = decision.kind === "append" ? decision.prefixLength : 0;
  return buildStdinLine(composeTurnText(segments.slice(known)));
}
