/*
 * Checks that spawning a child agent produces an answer in each outcome: words, silence, failure,
 * no runtime and bad arguments. Only the method that runs the child is mocked, with one result
 * queued before each call that reaches it.
 */
import { expect, it, vi } from "vitest";
import type { ToolContext } from "../contracts/tool";
import type { SkillExecutor } from "../contracts/workflow-runtime";
import { spawnAgentTool } from "./spawn-agent";

it("answers with the child's words, whatever became of it", async () => {
  const runSubagent = vi.fn<SkillExecutor["runSubagent"]>();
  const { signal: abort } = new AbortController();
  const context: ToolContext = {
    sessionId: "s",
    projectPath: "/p",
    abort,
    skillExecutor: { runSubagent } as unknown as SkillExecutor,
  };
  const task = { agentType: "story-architect", prompt: "梳理主线" };
  const spawn = async (parameters: unknown = task, given = context) =>
    (await spawnAgentTool.execute(parameters, given)).output;

  runSubagent.mockResolvedValueOnce({ content: "三条线" });
  expect(await spawn()).toBe("三条线");
  // The context sets no spawnDepth, so the child is started with 0.
  expect(runSubagent).toHaveBeenCalledWith("s", "story-architect", "梳理主线", { abort, spawnDepth: 0 });
  runSubagent.mockResolvedValueOnce({ content: "" });
  expect(await spawn()).toBe('Subagent "story-architect" completed without output.');
  // The rejection must come back as an answer; otherwise the awaited call below would throw.
  runSubagent.mockRejectedValueOnce(new Error("too deep"));
  expect(await spawnAgentTool.execute(task, context)).toMatchObject({
    output: 'Subagent "story-architect" failed: too deep',
    metadata: { ok: false },
  });
  expect(await spawn(task, { ...context, skillExecutor: undefined })).toContain("unavailable");
  // The s flag lets the dot cross line breaks, as the error text can span several lines.
  expect(await spawn({ agentType: "story-architect" })).toMatch(/^Error: .*prompt/s);
});
