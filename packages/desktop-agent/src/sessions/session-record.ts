/*
 * Builds session objects, either new from options or restored from a parsed meta file and its
 * messages, and turns them back into the text of that file. One schema serves both directions: its
 * catches replace bad values on reading, and its keys decide what is written. Messages stay
 * outside it; restoring joins them again and takes missing times from them. Titles and retention
 * marks are derived from messages here too.
 */
import {
  type AgentSession,
  BEHAVIOR_MODE_DEFAULT,
  type BehaviorMode,
  behaviorModeSchema,
  type ContextState,
  characterBoundary,
  isRecord,
  type MessageRetention,
  PARTICIPATION_GEAR_DEFAULT,
  type ParticipationGear,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
  type PinnedContextItem,
  participationGearSchema,
  participationOptionsSchema,
  permissionModeSchema,
  type SerializedSkillRunState,
  type SessionMessage,
  type SessionRole,
  sessionStatusSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { stateAfterCut } from "../context/context-state";
import { ownWordsOf } from "./user-message";

const AGENT_NAME_DEFAULT = "writer";
const TITLE_CHARS = 60;
/** A tool message whose outputs are longer together can be given up first. */
const COMPRESSIBLE_OUTPUT_CHARS = 2000;

export interface NewSessionOptions {
  agentName: string;
  projectPath: string;
  id?: string;
  permissionMode?: PermissionMode;
  behaviorMode?: BehaviorMode;
  participationGear?: ParticipationGear;
  messages?: SessionMessage[];
  parentId?: string;
  children?: string[];
  branchFromMessageId?: string;
  sessionRole?: SessionRole;
}

/**
 * The caller supplies id and time. Options are spread first, so that the defaults below also
 * replace keys that are present but undefined.
 */
export function newSession(options: NewSessionOptions & { id: string }, now: number): AgentSession {
  return {
    ...options,
    status: "idle",
    permissionMode: options.permissionMode ?? PERMISSION_MODE_DEFAULT,
    behaviorMode: options.behaviorMode ?? BEHAVIOR_MODE_DEFAULT,
    participationGear: validGear.parse(options.participationGear),
    messages: options.messages ?? [],
    children: options.children ?? [],
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Catches undefined as well as unknown values, so parsing does not throw and yields the default
 * gear for both.
 */
const validGear = participationGearSchema.catch(PARTICIPATION_GEAR_DEFAULT);
const optionalText = z.string().optional().catch(undefined);
/**
 * Checks that the value is a record but not what is in it; anything else loads as undefined.
 */
const optionalRecord = <Value>() => z.custom<Value>(isRecord).optional().catch(undefined);

/**
 * A session without its messages, as the meta file holds it and in the order of its keys. What is missing or damaged
 * loads as its default, so that no stored value ever keeps a conversation from opening or widens an agent's rights.
 */
const storedSessionSchema = z.object({
  agentName: z.string().catch(AGENT_NAME_DEFAULT),
  status: sessionStatusSchema.catch("idle"),
  permissionMode: permissionModeSchema.catch(PERMISSION_MODE_DEFAULT),
  behaviorMode: behaviorModeSchema.catch(BEHAVIOR_MODE_DEFAULT),
  participationGear: validGear,
  balancedAskCategories: participationOptionsSchema.shape.balancedAskCategories.catch(undefined),
  trustAdjudication: participationOptionsSchema.shape.trustAdjudication.catch(undefined),
  hardEscalatePolicy: z.literal("auto").optional().catch(undefined),
  parentId: optionalText,
  children: z.array(z.string()).catch([]),
  branchFromMessageId: optionalText,
  sessionRole: z.enum(["child", "fork"]).optional().catch(undefined),
  createdAt: z.number().optional().catch(undefined),
  updatedAt: z.number().optional().catch(undefined),
  error: optionalText,
  skillRunState: optionalRecord<SerializedSkillRunState>(),
  contextState: optionalRecord<ContextState>(),
  pinnedContext: z.custom<PinnedContextItem[]>(Array.isArray).optional().catch(undefined),
  title: optionalText,
});
export type StoredSession = z.infer<typeof storedSessionSchema>;

export function readStoredSession(meta: unknown): StoredSession {
  // Meta that is undefined or no record is read as an empty object, which fills in the defaults
  // field by field.
  return storedSessionSchema.parse(isRecord(meta) ? meta : {});
}

export function storedSessionText(session: AgentSession): string {
  const { id, projectPath, agentName } = session;
  // Walking the schema's keys leaves the messages out. A key listed before the spread keeps its
  // place, so agentName stays second, and JSON.stringify omits undefined values.
  const stored = Object.keys(storedSessionSchema.shape).map((key) => [key, session[key as keyof StoredSession]]);
  return JSON.stringify({ id, agentName, projectPath, ...Object.fromEntries(stored) }, null, 2);
}

/** The project path is where the files were found: a project may have moved since they were written. */
export function restoreSession(
  place: { id: string; projectPath: string },
  meta: unknown,
  messages: SessionMessage[],
  now: number,
): AgentSession {
  // The schema strips keys it does not know, so an id or project path in the meta cannot override
  // the place given by the caller.
  const stored = readStoredSession(meta);
  return {
    ...place,
    ...stored,
    messages,
    contextState: stateAfterCut(stored.contextState, messages),
    createdAt: stored.createdAt ?? messages[0]?.createdAt ?? now,
    updatedAt: stored.updatedAt ?? messages.at(-1)?.createdAt ?? now,
  };
}

/** From the author's first words. Messages with a kind are the system's own. */
export function deriveTitle({ title, messages }: Pick<AgentSession, "title" | "messages">): string {
  // Even an empty stored title wins; the messages are consulted for undefined alone.
  if (title !== undefined) return title;
  const first = messages.find(({ role, kind }) => role === "user" && kind === undefined);
  if (!first) return "New conversation";
  const content = ownWordsOf(first.content);
  // The cut moves back where it would split a character: 59 single units, a two-unit emoji and one
  // more make 62, and 59 remain before the dots.
  return content.length > TITLE_CHARS ? `${content.slice(0, characterBoundary(content, TITLE_CHARS))}...` : content;
}

/**
 * Two outputs of 1000 characters sum to 2000 and stay normal; 2001 are compressible. The size
 * counts for tool messages alone.
 */
export function classifyRetention({ role, toolResults = [] }: SessionMessage): MessageRetention {
  if (role === "user") return "critical";
  const outputChars = toolResults.reduce((sum, { output }) => sum + output.length, 0);
  return role === "tool" && outputChars > COMPRESSIBLE_OUTPUT_CHARS ? "compressible" : "normal";
}
