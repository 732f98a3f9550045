/*
 * Tells whether a message holds the newest reader-audit findings for a chapter. One pass over the
 * list maps each chapter to the last tool message with findings for it, and later questions about
 * the same list are mere lookups.
 */
import type { AgentMessage } from "../records";
import { extractReaderAuditFindings } from "./result-contents";

/**
 * Keyed by the array itself: a list changed in place would keep its old answer, so new messages
 * must come in a new array.
 */
const known = new WeakMap<readonly AgentMessage[], ReadonlyMap<string, string>>();

/** Chapter to the tool message that brought its newest findings. Looked up once for each list. */
function latestFindings(messages: readonly AgentMessage[]): ReadonlyMap<string, string> {
  const found = known.get(messages);
  if (found) return found;
  const latest = new Map<string, string>();
  for (const { id, role, toolResults = [] } of messages) {
    if (role !== "tool") continue;
    for (const { metadata } of toolResults) {
      const chapterId = extractReaderAuditFindings(metadata)?.chapterId;
      // A later message overwrites an earlier one, which relies on the list running from old to
      // new.
      if (chapterId !== undefined) latest.set(chapterId, id);
    }
  }
  known.set(messages, latest);
  return latest;
}

export const isLatestFindingsForChapter = (
  messages: readonly AgentMessage[],
  messageId: string,
  chapterId: string,
): boolean => latestFindings(messages).get(chapterId) === messageId;
