/*
 * Starts a workflow runtime over a new temporary folder with a mocked model, and builds the
 * replies that such a model gives. A test scripts `generate` with the results of `says` and
 * `calls`, then looks at `runState` and `events`. Nothing here calls `close`, so that is left to
 * the user of the runtime.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { RuntimeEventPayload } from "@tessary/shared-contracts";
import { vi } from "vitest";
import type { ChapterChain } from "../../packages/desktop-agent/src/contracts/chapter-chain";
import type { GenerateFunction, GenerateReply } from "../../packages/desktop-agent/src/contracts/model-call";
import { logger } from "../../packages/desktop-agent/src/runs/logger";
import { getDefaultRunStateStore } from "../../packages/desktop-agent/src/runs/run-state-store";
import { releaseProjectSessions } from "../../packages/desktop-agent/src/sessions/session-store";
import { createWorkflowRuntime } from "../../packages/desktop-agent/src/workflow/workflow-runtime";

export type AgentRuntimeInTest = ReturnType<typeof startAgentRuntime>;

/** The agent runtime over an empty project, with a leader session. Its model says "好的" until a test scripts it. */
export function startAgentRuntime(chapterChain?: ChapterChain) {
  logger.level = "silent";
  const projectPath = mkdtempSync(join(tmpdir(), "agent-runtime-"));
  const generate = vi.fn<GenerateFunction>(async () => says("好的"));
  const runState = getDefaultRunStateStore();
  /** Those that belong to no request of the window. */
  const events: ({ sessionId: string } & RuntimeEventPayload)[] = [];
  const runtime = createWorkflowRuntime({
    generate,
    runState,
    chapterChain,
    onRuntimeEvent: (sessionId, event) => events.push({ sessionId, ...event }),
  });
  const leader = runtime.createSession({ agentName: "writer", projectPath, mode: "auto" });
  const close = () => {
    // Sessions are let go while their folder still exists. The removal is not forced, so a second
    // `close` throws because the folder is gone.
    releaseProjectSessions(projectPath);
    rmSync(projectPath, { recursive: true });
  };
  return { runtime, leader, projectPath, generate, runState, events, close };
}

/**
 * `more` is laid over the defaults, so it can replace `finishReason` too, as `calls` does.
 */
export function says(content: string, more: Partial<GenerateReply> = {}): GenerateReply {
  return { content, finishReason: "stop", ...more };
}

export function calls(name: string, input: object = {}): GenerateReply {
  // The id comes from the name alone: `calls("read")` gives "call-read" every time, so two calls
  // of one tool share an id.
  const toolCalls = [{ id: `call-${name}`, name, arguments: JSON.stringify(input) }];
  return says("", { toolCalls, finishReason: "tool_use" });
}
