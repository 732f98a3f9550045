/*
 * Runs one turn of a conversation for a message and turns each way it can end into an answer:
 * completed, aborted, rejected or error. The turn starts only if the project can be held;
 * otherwise the holder is named. Events go to the page during the turn, and a flag remembers
 * whether an error was among them, so that the page is told of a failure exactly when the runtime
 * has not done so.
 */
import { SessionRunAlreadyActiveError } from "@tessary/desktop-agent";
import {
  type AgentMessageAnswer,
  type AgentMessageRequest,
  agentMessageRequestSchema,
  errorMessage,
  isAbortError,
  type RuntimeEventPayload,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { AgentHost } from "./agent-host";
import { projectRunRefusal, whileHoldingProject } from "./project-run";

export interface MessageStreamNeeds {
  agentHost: AgentHost;
  channels: Pick<DesktopChannels, "push">;
  log: Logger;
}

/** The author says something. The answer streams to the page while the leader writes; the request ends with the turn. */
export function createMessageStream({ agentHost, channels, log }: MessageStreamNeeds) {
  return (input: AgentMessageRequest): Promise<AgentMessageAnswer> => {
    // Malformed input throws here, before a run or an event exists, and does not become an answer
    // with status "error".
    const { sessionId, ...message } = agentMessageRequestSchema.parse(input);
    const runtime = agentHost.getAgentRuntime();
    // Undefined for a session that is not found. The events then carry no project, and the
    // rejection below is not available.
    const projectPath = runtime.getSession(sessionId)?.projectPath;
    let isFailureTold = false;
    const sendEvent = (event: RuntimeEventPayload) => {
      // Once set, the flag stays set for this message, whatever events follow.
      isFailureTold ||= event.type === "error";
      channels.push("agent:stream-event", { ...event, sessionId, projectPath });
    };

    const takeTurn = async (): Promise<AgentMessageAnswer> => {
      const stop = new AbortController();
      // Makes the running turn reachable for a stop that arrives through the host, which then ends
      // it by this signal.
      agentHost.registerStreamAbortController(sessionId, stop);
      try {
        await runtime.streamMessage({ ...message, sessionId, abortSignal: stop.signal, sendEvent });
        return { status: "completed" };
      } catch (error) {
        return answerToFailure(error);
      } finally {
        // Runs however the turn ended, before the answer is returned. The controller is passed
        // along with the session id to say which one is meant.
        agentHost.unregisterStreamAbortController(sessionId, stop);
      }
    };

    const answerToFailure = (error: unknown): AgentMessageAnswer => {
      const message = errorMessage(error);
      // Comes first, so that a stop by the author is neither logged as an error nor sent to the
      // page as one.
      if (isAbortError(error)) return { status: "aborted", message };
      // The runtime itself found a turn already running in this session. The rejection must name a
      // project, so without one the case falls through to the plain error.
      if (error instanceof SessionRunAlreadyActiveError && projectPath) {
        log.info({ sessionId }, "agent stream rejected: session already has an active run (overlapping invoke)");
        return { status: "rejected", code: "session_run_active", heldBySessionId: sessionId, projectPath };
      }
      log.error({ sessionId, err: message }, "agent stream error");
      // The runtime tells of failures within the turn, and cannot where there was none.
      if (!isFailureTold) sendEvent({ type: "error", data: { message } });
      return { status: "error", message };
    };

    return whileHoldingProject(agentHost, sessionId, {
      work: takeTurn,
      // Reached when the project is already held: no turn begins, no stop controller is
      // registered, and the page learns of it from the answer alone.
      refuse(held) {
        const heldBy = held.sessionId;
        log.info({ projectPath, sessionId, heldBy }, "agent stream rejected: another run active in this project");
        return projectRunRefusal(held);
      },
    });
  };
}
