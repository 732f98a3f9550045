import type { RuntimeEventPump } from "@tessary/desktop-agent";
import type { AgentSession, RuntimeEventPayload } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectRunLeases } from "./project-run-lease";
import type { StopControllers } from "./stop-controllers";

export interface RuntimeEventPumpNeeds {
  channels: Pick<DesktopChannels, "push">;
  /** Of the sessions in memory. */
  getSession(sessionId: string): AgentSession | undefined;
  leases: Pick<ProjectRunLeases, "acquireBgRun">;
  stopControllers: StopControllers;
  log: Logger;
}

/**
 * Sends the page what no request of its own asked for: background children, reports of the leader, compactions. Its
 * events are also what tells when a background child comes to life and when it ends.
 */
export function createRuntimeEventPump(needs: RuntimeEventPumpNeeds): RuntimeEventPump {
  const { channels, getSession, leases, stopControllers, log } = needs;
  /** How to take each background child off the books again. */
  const bookedChildren = new Map<string, () => void>();

  function bookIn(childSessionId: string, projectPath: string): void {
    const run = leases.acquireBgRun(projectPath, childSessionId);
    if (!run.ok) {
      const { runningCount, cap } = run;
      log.warn(
        { childSessionId, projectPath, runningCount, cap },
        "bgRunGate: bg lane capacity full at runtime-event registration (agent-side cap should have rejected earlier)",
      );
      // Its further events say the same again.
      bookedChildren.set(childSessionId, () => undefined);
      return;
    }
    // Says that the child is alive. What stops it is the abort of its run.
    const controller = new AbortController();
    stopControllers.registerStreamAbortController(childSessionId, controller);
    bookedChildren.set(childSessionId, () => {
      stopControllers.unregisterStreamAbortController(childSessionId, controller);
      run.release();
    });
  }

  function noteBgChildRuntimeEvent(sessionId: string, event: RuntimeEventPayload, session?: AgentSession): void {
    if (event.type === "bg-update") {
      const { childSessionId } = event.data;
      bookedChildren.get(childSessionId)?.();
      bookedChildren.delete(childSessionId);
    } else if (event.type === "child" && session?.sessionRole === "child" && !bookedChildren.has(sessionId)) {
      bookIn(sessionId, session.projectPath);
    }
  }

  return (sessionId, event) => {
    const session = getSession(sessionId);
    noteBgChildRuntimeEvent(sessionId, event, session);
    const { projectPath, sessionRole } = session ?? {};
    channels.push("agent:stream-event", { ...event, sessionId, projectPath, ...(sessionRole && { sessionRole }) });
  };
}
