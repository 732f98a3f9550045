/*
 * Checks askAgent against a started test runtime: one question that is answered, then three that
 * must come back as values and not as exceptions. The cases share one caller and one abort
 * controller, so their order counts.
 */
import type { ChildAgentEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { MAX_SPAWN_DEPTH } from "../runs/spawn-depth";
import { askAgent } from "./ask-agent";

useShippedPrompts();
let agents: AgentRuntimeInTest;
beforeEach(() => {
  agents = startAgentRuntime();
});
afterEach(() => agents.close());

const question = { variables: { draftText: "船靠了岸。" }, allowedTools: [] };

it("asks within the caller's turn: shown there, one level deeper, and stopped with it", async () => {
  const stop = new AbortController();
  const emitChildEvent = vi.fn<(event: ChildAgentEvent) => void>();
  const caller = {
    sessionId: agents.leader.id,
    abort: stop.signal,
    skillExecutor: agents.runtime,
    spawnDepth: 1,
    emitChildEvent,
  };
  agents.generate.mockResolvedValueOnce(says("能收"));
  expect(await askAgent(caller, "adjudicator-agent", question)).toEqual({ content: "能收" });
  // The caller stands at depth 1, so its child reports depth 2.
  expect(emitChildEvent.mock.calls[0]?.[0]).toMatchObject({ role: "adjudicator-agent", depth: 2 });

  const tooDeep = await askAgent({ ...caller, spawnDepth: MAX_SPAWN_DEPTH }, "adjudicator-agent", question);
  expect(tooDeep).toEqual({ error: expect.any(String) });
  // Comes after the answered question, because an aborted signal stays aborted for every later use
  // of this caller.
  stop.abort();
  expect(await askAgent(caller, "adjudicator-agent", question)).toEqual({ error: expect.any(String) });
  expect(await askAgent({ ...caller, skillExecutor: undefined }, "adjudicator-agent", question)).toEqual({
    unavailable: true,
  });
  // Four questions, one model call: the other three ended before they reached the model.
  expect(agents.generate).toHaveBeenCalledOnce();
});
