/*
 * Assembles what the main process needs to run agents and offers it as one object. Leases, stop
 * controllers and project work exist from the beginning, while the runtime comes into being with
 * start(), which must precede getAgentRuntime(). The runtime reports its events to a pump that
 * shares the leases and stop controllers with the host.
 */
import {
  type CommandLineLane,
  chapterExtraction,
  createChapterChain,
  createWorkflowRuntime,
  registerBuiltinTools,
  type WorkflowRuntime,
} from "@tessary/desktop-agent";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import { installProductionFunctions, type ProductionFunctionNeeds } from "./production-functions";
import { createProjectRunLeases } from "./project-run-lease";
import { createProjectWork } from "./project-work";
import { createRuntimeEventPump } from "./runtime-event-pump";
import { createStopControllers } from "./stop-controllers";

export interface AgentHostNeeds extends ProductionFunctionNeeds {
  channels: Pick<DesktopChannels, "push">;
  commandLineLane: CommandLineLane;
  log: Logger;
}

export type AgentHost = ReturnType<typeof createAgentHost>;

/** The agents of the main process: their one runtime, who works in which project, and what a stop would end. */
export function createAgentHost(needs: AgentHostNeeds) {
  // The host spreads the methods of these objects and the pump receives the objects themselves, so
  // both work on the same state.
  const leases = createProjectRunLeases();
  const stopControllers = createStopControllers();
  let runtime: WorkflowRuntime | undefined;

  return {
    ...leases,
    ...stopControllers,
    ...createProjectWork(),

    start(): WorkflowRuntime {
      // The functions and tools are put in place before a runtime exists that could call on them.
      installProductionFunctions(needs);
      registerBuiltinTools();
      const started = createWorkflowRuntime({
        chapterChain: createChapterChain({ extraction: chapterExtraction }),
        commandLineLane: needs.commandLineLane,
        onRuntimeEvent: createRuntimeEventPump({
          ...needs,
          leases,
          stopControllers,
          // The arrow puts off reading `started`, which has no value until createWorkflowRuntime
          // has returned.
          getSession: (sessionId) => started.getSession(sessionId),
        }),
      });
      runtime = started;
      return started;
    },

    getAgentRuntime(): WorkflowRuntime {
      // Fails with a clear message when a caller comes before start().
      if (!runtime) throw new Error("agent runtime not initialised — registerAgentIpc must run first");
      return runtime;
    },
  };
}
