/*
 * Replaces toolRegistry.get with a spy that builds a tool from the test's answers on each lookup
 * and records its calls. The returned array is live: it fills as tools run, before their answer is
 * worked out.
 */
import { vi } from "vitest";
import { z } from "zod";
import type { ToolDefinition } from "../../packages/desktop-agent/src/contracts/tool";
import { toolRegistry } from "../../packages/desktop-agent/src/tools/tool-registry";

type Answer = (parameters: Record<string, unknown>) => Record<string, unknown> | undefined;

/** Stands in for the main process's tools: only these are registered, and they answer metadata. Tells what was asked. */
export function answerTools(answers: Record<string, Answer>): { id: string; parameters: Record<string, unknown> }[] {
  const calls: ReturnType<typeof answerTools> = [];
  vi.spyOn(toolRegistry, "get").mockImplementation((id) => {
    const answer = answers[id];
    const execute: ToolDefinition["execute"] = async (given) => {
      const parameters = given as Record<string, unknown>;
      calls.push({ id, parameters });
      return { title: id, output: "", metadata: answer?.(parameters) };
    };
    // An id without an answer gives undefined, as if no such tool were registered.
    return answer && { id, class: "read", description: id, parameters: z.looseObject({}), execute };
  });
  return calls;
}
