import type { AgentRunRefusal } from "@tessary/shared-contracts";
import type { AgentHost } from "./agent-host";
import type { ProjectRunLease } from "./project-run-lease";

interface ProjectRun<Answer, Refusal> {
  work: () => Promise<Answer>;
  refuse: (held: ProjectRunLease) => Refusal;
}

/** Works for a session that holds its project meanwhile, unless another holder is at work there. */
export function whileHoldingProject<Answer, Refusal>(
  agentHost: Pick<AgentHost, "getAgentRuntime" | "acquireProjectRun">,
  sessionId: string,
  run: ProjectRun<Answer, Refusal>,
): Promise<Answer | Refusal> {
  const { projectPath } = agentHost.getAgentRuntime().getSession(sessionId) ?? {};
  return whileHoldingFolder(agentHost, { projectPath, sessionId }, run);
}

/** The same for a holder that need not be a session. */
export async function whileHoldingFolder<Answer, Refusal>(
  { acquireProjectRun }: Pick<AgentHost, "acquireProjectRun">,
  { projectPath, sessionId }: { projectPath: string | undefined; sessionId: string },
  { work, refuse }: ProjectRun<Answer, Refusal>,
): Promise<Answer | Refusal> {
  const run = acquireProjectRun(projectPath, sessionId);
  if (!run.ok) return refuse(run.held);
  try {
    return await work();
  } finally {
    run.release();
  }
}

export function projectRunRefusal({ sessionId, projectPath }: ProjectRunLease): AgentRunRefusal {
  return { status: "rejected", code: "project_run_active", heldBySessionId: sessionId, projectPath };
}
