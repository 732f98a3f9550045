import { z } from "zod";
import { behaviorModeSchema } from "./agent-session";
import { messageAttachmentSchema } from "./message-attachments";
import { participationGearSchema } from "./participation";
import { permissionModeSchema } from "./permissions";

export const newSessionSchema = z.object({
  /** The agent's role; the page's leader sessions use "writer". */
  agentName: z.string(),
  projectPath: z.string().min(1),
  mode: permissionModeSchema.optional(),
  behaviorMode: behaviorModeSchema.optional(),
  participationGear: participationGearSchema.optional(),
});
export type NewSession = z.infer<typeof newSessionSchema>;

export const agentMessageRequestSchema = z.object({
  sessionId: z.string(),
  content: z.string(),
  attachments: z.array(messageAttachmentSchema).optional(),
});
export type AgentMessageRequest = z.infer<typeof agentMessageRequestSchema>;

/** One session at a time works in a project, and takes one message at a time. A refusal changes nothing. */
export interface AgentRunRefusal {
  status: "rejected";
  code: "project_run_active" | "session_run_active";
  heldBySessionId: string;
  projectPath: string;
}

/** Answered when the turn has ended; what happened in it came as stream events. */
export type AgentMessageAnswer =
  | { status: "completed" }
  | { status: "aborted" | "error"; message: string }
  | AgentRunRefusal;

/** Earlier results that a skill is to use. A text adds nothing. */
export const skillRequestSchema = z.union([
  z.string(),
  z.object({ artifactIds: z.array(z.string()).optional(), referenceIds: z.array(z.string()).optional() }),
]);
export type SkillRequest = z.infer<typeof skillRequestSchema>;
