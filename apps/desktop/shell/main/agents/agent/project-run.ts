import type { AgentRunRefusal } from "@tessary/shared-contracts";
import type { AgentHost } from "./agent-host";
import type { ProjectRunLease } from "./project-run-lease";

/** Works for a session that holds its project meanwhile, unless another holder is at work there. */
export async function whileHoldingProject<Answer, Refusal>(
  { getAgentRuntime, acquireProjectRun }: Pick<AgentHost, "getAgentRuntime" | "acquireProjectRun">,
  sessionId: string,
  { work, refuse }: { work: () => Promise<Answer>; refuse: (held: ProjectRunLease) => Refusal },
): Promise<Answer | Refusal> {
  const run = acquireProjectRun(getAgentRuntime().getSession(sessionId)?.projectPath, sessionId);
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
