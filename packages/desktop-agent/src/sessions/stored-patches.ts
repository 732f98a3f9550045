import { isRecord, type SessionMessage, type StoredToolResult } from "@tessary/shared-contracts";

/** Of JSON. */
const MOST_PATCH_CHARS = 100_000;

/**
 * The message as the conversation keeps it. A proposal for a long novel's plan has millions of characters, and nobody reads
 * its data back: the window has taken it from the event.
 */
export function withoutLargePatches(message: SessionMessage): SessionMessage {
  const { toolResults = [] } = message;
  const kept = toolResults.map(keepResult);
  return kept.every((result, at) => result === toolResults[at]) ? message : { ...message, toolResults: kept };
}

function keepResult(result: StoredToolResult): StoredToolResult {
  const { metadata } = result;
  if (!metadata) return result;
  // The tool's own proposal, or those that ride along with it.
  const members = Object.entries(metadata).filter(([, member]) => isLargePatch(member));
  if (isLargePatch(metadata)) members.push(["data", undefined]);
  if (members.length === 0) return result;
  const trimmed = members.map(([name, member]) => [
    name,
    isRecord(member) ? { ...member, data: undefined } : undefined,
  ]);
  return { ...result, metadata: { ...metadata, ...Object.fromEntries(trimmed) } };
}

function isLargePatch(value: unknown): boolean {
  return isRecord(value) && value.type === "field_patch" && JSON.stringify(value.data)?.length > MOST_PATCH_CHARS;
}
