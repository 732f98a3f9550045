import type {
  AgentSession,
  BehaviorMode,
  BrimelDesktop,
  ParticipationGear,
  PermissionMode,
  SessionListEntry,
} from "@tessary/shared-contracts";
import { mapHistoryImagesToReferences } from "../../agent-panel/history-images";
import type { AgentMessage } from "../../agent-panel/records";

/** A stored conversation with its pictures as the panel shows them. */
export type LoadedSession = Omit<AgentSession, "messages"> & { messages: AgentMessage[] };

/** The main process runs chapter chains under these names; they are no conversations. */
const CHAIN_AGENT_NAMES: readonly string[] = ["chapter-chain-dogfood", "chapter-reextract"];

export const isPrimaryListableSession = ({
  sessionRole,
  agentName,
}: Partial<Pick<SessionListEntry, "sessionRole" | "agentName">>): boolean =>
  sessionRole !== "child" && !(agentName && CHAIN_AGENT_NAMES.includes(agentName));

export type AgentRequests = ReturnType<typeof agentRequests>;

/** The requests about conversations whose answer or arguments the window adapts. All others are the desktop API's own. */
export const agentRequests = (desktop: BrimelDesktop) => ({
  createAgentSession: (
    projectPath: string,
    mode: PermissionMode = "suggest",
    behaviorMode: BehaviorMode = "normal",
    participationGear?: ParticipationGear,
  ): Promise<AgentSession> =>
    desktop.createAgentSession({ agentName: "writer", projectPath, mode, behaviorMode, participationGear }),

  async fetchAgentSession(sessionId: string, projectPath: string): Promise<LoadedSession | null> {
    const session = await desktop.getAgentSession(sessionId, projectPath);
    return session && { ...session, messages: session.messages.map(mapHistoryImagesToReferences) };
  },

  async listAgentSessions(projectPath: string, options?: { includeAllRoles?: boolean }): Promise<SessionListEntry[]> {
    return (await desktop.listAgentSessions(projectPath, options)).sessions;
  },
});
