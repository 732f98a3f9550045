import type { AgentSession, ChildAgentEvent, SessionMessage } from "@tessary/shared-contracts";
import type { RunSubagentOptions } from "../contracts/child-agents";
import type { GenerateOptions } from "../contracts/model-call";
import type { EmitChildEvent, ToolDefinition } from "../contracts/tool";
import { runLoop } from "../loop/run-loop";
import { MAX_SPAWN_DEPTH, SpawnDepthExceededError } from "../runs/spawn-depth";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { addMessage } from "../sessions/session-store";
import { createUserMessage } from "../sessions/user-message";
import { emitChildStarted, makeChildOnDelta, makeChildOnFallback, makeChildOnMessage } from "./child-events";

const CHILD_MAX_STEPS = 30;

/** How a child hangs on whoever sent it off. */
export interface ChildTether {
  abort: AbortSignal;
  /** The child's own depth. */
  spawnDepth: number;
  emitChildEvent?: EmitChildEvent;
}

/** A child of this caller. Without a signal nothing stops it. */
export function tetherTo({ abort, spawnDepth = 0, emitChildEvent }: RunSubagentOptions): ChildTether {
  return { abort: abort ?? new AbortController().signal, spawnDepth: spawnDepth + 1, emitChildEvent };
}

export interface ChildRun extends ChildTether, Pick<ChildAgentEvent, "source" | "role"> {
  session: AgentSession;
  systemPrompt: string;
  /** The one message that the child starts from: it knows nothing of its parent's conversation. */
  request: string;
  tools: readonly ToolDefinition[];
  persistMessages?: boolean;
  /** The author's choice of a model, asked for at every call. Without it the gateway chooses. */
  modelOptions?: () => GenerateOptions;
}

/** Lets a child work until its answer stands. Its answer is all that it said. */
export async function runChild(parts: RuntimeParts, run: ChildRun): Promise<{ content: string }> {
  const { session, source, role, abort, spawnDepth, emitChildEvent, persistMessages, modelOptions } = run;
  if (spawnDepth > MAX_SPAWN_DEPTH) throw new SpawnDepthExceededError(spawnDepth);

  const child = { source, role, sessionId: session.id, depth: spawnDepth, emitChildEvent };
  const request = createUserMessage(run.request);
  if (persistMessages) addMessage(session.id, request);
  emitChildStarted(child);

  const produced = await runLoop({
    sessionId: session.id,
    projectPath: session.projectPath,
    messages: [request],
    systemPrompt: run.systemPrompt,
    tools: run.tools,
    maxSteps: CHILD_MAX_STEPS,
    // Summaries of the child's own history count as its work, so that the loop's task type gives way.
    generate: (call) =>
      parts.generate({
        ...call,
        taskType: undefined,
        lane: "background",
        sessionId: session.id,
        ...modelOptions?.(),
        onFallback: modelOptions && makeChildOnFallback(child),
      }),
    onMessage: makeChildOnMessage(child, persistMessages),
    emitDelta: makeChildOnDelta(child),
    abort,
    skillExecutor: parts.runtime(),
    spawnDepth,
    emitChildEvent,
    permissionMode: session.permissionMode,
  });
  return { content: answerOf(produced) };
}

function answerOf(messages: readonly SessionMessage[]): string {
  return messages
    .filter(({ role, content }) => role === "assistant" && content.trim() !== "")
    .map(({ content }) => content)
    .join("\n\n");
}
