/*
 * Decides by a tool's name whether a call runs, is refused, or waits for the author's answer. A
 * call that has to wait leaves a pending question under its session, which is looked up by session
 * and settled with the session and call id together. The questions live in the memory of one
 * service instance, so they end with it.
 */
import { randomUUID } from "node:crypto";
import type { PendingConfirmation } from "@tessary/shared-contracts";
import type { PermissionDecision, PermissionService } from "../contracts/permissions";

/**
 * A pattern must not carry the "g" or "y" flag: its test would then remember a position between
 * calls and give changing answers for one name.
 */
export interface PermissionRule {
  action: PermissionDecision["action"];
  /** A label for whoever shows the decision. */
  class: string;
  /** Tested against the tool's name. */
  pattern: RegExp;
}

/** The first that matches decides. */
export const DEFAULT_RULES: readonly PermissionRule[] = [
  {
    action: "allow",
    class: "read",
    pattern:
      /^(read_|list_|search|memory_query|project_meta|git_status|git_log|outline_read|chapter_list|chapter_read|wiki_|web_search|web_fetch|render_page|parse_document|analyze_image)/,
  },
  {
    action: "ask",
    class: "write",
    pattern:
      /^(write_|memory_update|chapter_write|rewrite_passage|outline_update|overview_update|edit_image|generate_image|git_commit|save_craft_doc)/,
  },
  { action: "deny", class: "dangerous", pattern: /^(delete_|remove_|reset_|rm_)/ },
];

/**
 * A name that no rule matches is asked about, not let through.
 */
const UNKNOWN_TOOL = { action: "ask", class: "external" } as const;

export function createPermissionService({
  rules = DEFAULT_RULES,
}: {
  rules?: readonly PermissionRule[];
} = {}): PermissionService {
  // Keyed by session, so that a session has one open question at most.
  const questions = new Map<string, PendingConfirmation>();

  return {
    evaluate({ sessionId, toolName, input }) {
      const rule = rules.find(({ pattern }) => pattern.test(toolName)) ?? UNKNOWN_TOOL;
      if (rule.action === "allow") return { action: "allow", class: rule.class };
      if (rule.action === "deny") {
        return { action: "deny", class: rule.class, reason: `tool "${toolName}" denied by permission policy` };
      }
      const pending = { sessionId, callId: randomUUID(), name: toolName, input, createdAt: Date.now() };
      // Takes the place of an earlier question of this session, whose call id can then no longer
      // be resolved.
      questions.set(sessionId, pending);
      return { action: "ask", class: rule.class, pending };
    },

    getPending: (sessionId) => questions.get(sessionId),

    resolvePending(sessionId, callId, approved) {
      const question = questions.get(sessionId);
      // An answer to a replaced or settled question throws before the delete, so the question that
      // is open now stays open.
      if (!question || question.callId !== callId) {
        throw new Error(`pending confirmation "${callId}" not found for session "${sessionId}"`);
      }
      questions.delete(sessionId);
      return { callId, approved };
    },
  };
}
