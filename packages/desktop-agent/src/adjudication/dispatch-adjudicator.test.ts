import { parseAdjudication, type StoryDecision } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { AgentCaller } from "../child-agents/ask-agent";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { dispatchAdjudicator } from "./dispatch-adjudicator";

useShippedPrompts();

let agents: AgentRuntimeInTest;
let caller: AgentCaller;
let example: string;

beforeEach(async () => {
  agents = startAgentRuntime();
  caller = { sessionId: agents.leader.id, abort: new AbortController().signal, skillExecutor: agents.runtime };
  // Finds the line of the system prompt that is one whole JSON object.
  example = (await loadAgentPrompt("adjudicator-agent")).system.match(/^\{".*\}$/m)?.[0] ?? "";
});
afterEach(() => {
  vi.restoreAllMocks();
  agents.close();
});

/**
 * The hour is padded to two digits, so the times also sort correctly as text.
 */
const decision = (id: string, status: "decided" | "open", hour: number): StoryDecision => ({
  id,
  status,
  summary: `定 ${id}`,
  reason: "因",
  risk: "险",
  alternatives: [],
  source: "user",
  createdAt: `2026-01-01T${String(hour).padStart(2, "0")}:00:00Z`,
});
/**
 * Decided and open ones alternate and share their hours. The open ones belong to an episode, so
 * they reach the judge only if episode-scoped decisions are included.
 */
const manyDecisions = Array.from({ length: 10 }, (_, at) => [
  decision(`d${at}`, "decided", at),
  { ...decision(`o${at}`, "open", at), relatedEpisodeId: "ep-1" },
]).flat();

it("puts the text before a judge who knows what the author has decided lately", async () => {
  const warn = vi.spyOn(logger, "warn");
  agents.generate.mockResolvedValue(says(`看过了。\n\`\`\`json\n${example}\n\`\`\``));
  const findings = [{ severity: "block", quote: "灯灭了", location: "末场", explanation: "太早" }];
  const text = { draftText: "船靠了岸。灯灭了。", escalateFindings: findings };
  // The first entry lacks most fields. It has to drop out without taking the valid ones with it.
  const stored = [{ id: "broken", status: "decided" }, ...manyDecisions];
  const adjudication = await dispatchAdjudicator(
    text,
    { goal: "靠岸" },
    caller,
    { story_decisions: stored },
    "弧：入江",
  );
  expect(adjudication).toEqual(parseAdjudication(example));
  expect(adjudication).toMatchObject({ recommendation: "revise", options: [{}, {}] });

  const request = String(agents.generate.mock.lastCall?.[0].messages.at(-1)?.content);
  for (const told of ["船靠了岸。灯灭了。", "末场", "靠岸", "弧：入江"]) expect(request).toContain(told);
  const told: StoryDecision[] = JSON.parse(request.match(/^\[\{"id".*$/m)?.[0] ?? "[]");
  // Ten of each kind are stored: the newest eight decided ones come first, then the newest four
  // open ones.
  expect(told.map(({ id }) => id).join(" ")).toBe("d9 d8 d7 d6 d5 d4 d3 d2 o9 o8 o7 o6");
  expect(warn).not.toHaveBeenCalled();
});

it("has no opinion when the judge does not answer, or not with two ways to go on", async () => {
  const [option] = parseAdjudication(example)?.options ?? [];
  agents.generate.mockResolvedValueOnce(says(JSON.stringify({ ...JSON.parse(example), options: [option] })));
  expect(await dispatchAdjudicator({}, undefined, caller)).toBeUndefined();
  agents.generate.mockRejectedValueOnce(new Error("provider gone"));
  expect(await dispatchAdjudicator({}, undefined, caller)).toBeUndefined();
  expect(await dispatchAdjudicator({}, undefined, { ...caller, skillExecutor: undefined })).toBeUndefined();
  // The third case has no skill executor and never gets to the model. Two calls for the other two
  // also show that neither failure is tried again.
  expect(agents.generate).toHaveBeenCalledTimes(2);
});
