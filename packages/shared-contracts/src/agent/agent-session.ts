import { z } from "zod";
import type { ContextState, PinnedContextItem } from "./context-state";
import { type BalancedAskCategory, balancedAskCategorySchema, type ParticipationGear } from "./participation";
import type { PermissionMode } from "./permissions";
import type { SessionMessage } from "./session-message";
import type { SerializedSkillRunState } from "./skill-runs";

/** Carry out, plan first, or only talk. */
export const behaviorModeSchema = z.enum(["normal", "plan", "discuss"]);
export type BehaviorMode = z.infer<typeof behaviorModeSchema>;
export const BEHAVIOR_MODE_DEFAULT: BehaviorMode = "normal";

export const sessionStatusSchema = z.enum(["idle", "running", "completed", "aborted", "error"]);
export type SessionStatus = z.infer<typeof sessionStatusSchema>;

/** Absent for the sessions that the author talks to. */
export type SessionRole = "child" | "fork";

/**
 * One conversation. The session store owns the record; whoever holds it may change fields and then calls
 * `persistSession`.
 */
export interface AgentSession {
  id: string;
  /** The agent's role; the page's leader sessions use "writer". */
  agentName: string;
  /** Absolute. */
  projectPath: string;
  status: SessionStatus;
  permissionMode: PermissionMode;
  behaviorMode: BehaviorMode;
  participationGear: ParticipationGear;
  /** What is worth a question in the gear "balanced"; all categories when absent. */
  balancedAskCategories?: BalancedAskCategory[];
  trustAdjudication?: boolean;
  /** Without it the author is asked. */
  hardEscalatePolicy?: "auto";
  messages: SessionMessage[];
  /** Only where an earlier version has deleted the message that it comes from; otherwise the messages tell it. */
  title?: string;
  parentId?: string;
  /** Ids of the children and forks. */
  children: string[];
  /** The last message that a fork shares with its source. */
  branchFromMessageId?: string;
  sessionRole?: SessionRole;
  createdAt: number;
  updatedAt: number;
  /** The last failure; it stays until another one replaces it. */
  error?: string;
  skillRunState?: SerializedSkillRunState;
  contextState?: ContextState;
  pinnedContext?: PinnedContextItem[];
}

/** A session as the project's list shows it. */
export interface SessionListEntry {
  id: string;
  title: string;
  agentName: string;
  projectPath: string;
  status: SessionStatus;
  parentId?: string | null;
  sessionRole?: SessionRole | null;
  branchFromMessageId?: string | null;
  children: string[];
  /** The same list as text; only from the index. */
  childrenJson?: string;
  messageCount: number;
  createdAt: number;
  updatedAt: number;
}

/** Why a conversation could not be cut off at a message. */
export type TruncationResult =
  | { ok: true; removed: number }
  | { ok: false; reason: "not-found" | "running" | "tool-activity" };

/** `error`: the key of a text, which ": " and a detail may follow. */
export type CompactionAnswer = { ok: true } | { ok: false; error: string };

/** What the author may choose along with a participation gear. An option that is not given keeps its value. */
export const participationOptionsSchema = z.object({
  balancedAskCategories: z.array(balancedAskCategorySchema).min(1).optional(),
  trustAdjudication: z.boolean().optional(),
});
export type ParticipationOptions = z.infer<typeof participationOptionsSchema>;
