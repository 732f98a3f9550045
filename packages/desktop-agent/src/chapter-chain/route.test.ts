/*
 * Drives the route node with a fixed model reply and checks the decision it stores, then checks
 * the reading of loosely worded decisions by itself. The reply passes through the alias reading
 * first and may then be overruled by blocking findings in the review, so the override cases all
 * start from an accepting reply.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { buildRouteVars, createRouteNode, normalizeRouteDecision } from "./route";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});

const route = (reply: object, artifacts: Record<string, unknown> = {}) => {
  const generate = vi.fn<GenerateFunction>(async () => ({ content: JSON.stringify(reply), finishReason: "stop" }));
  return createRouteNode({ generate }).run({ requirement: "", run: { artifacts } as unknown as RunSnapshot });
};

test("the prompt asks for what the node reads, and its own example is a good reply", async () => {
  const { system, userTemplate } = await loadAgentPrompt("route-agent");
  const variables = buildRouteVars({ artifacts: {} });
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(Object.keys(variables).sort());
  expect(variables).toEqual({ verdict: "", reasons: "[]", chapterBrief: "{}", draft: "" });
  const example = JSON.parse(system.match(/^\{.*\}$/m)![0]);
  // A null deviation is caught as undefined, which toEqual treats like an absent field.
  for (const reply of [example, { ...example, deviation: null }]) {
    expect(await route(reply)).toEqual({ stateKey: "route_decision", artifact: example });
  }
});

// Several cases depend on the order of the checks: "auto_accept" holds "auto" but accepts, and
// "escalate_then_revise" escalates. A negated "通过" must not accept, and "revision" does not
// contain "revise".
test.each([
  [" ACCEPT ", "accept_as_truth"],
  ["accepted", "accept_as_truth"],
  ["auto_accept", "accept_as_truth"],
  ["Auto-Revise", "auto_revise"],
  ["please revise", "auto_revise"],
  ["escalate_then_revise", "escalate_user"],
  ["不通过，需修订", "auto_revise"],
  ["不予采纳，上报作者", "escalate_user"],
  ["unacceptable", undefined],
  ["needs revision", undefined],
  ["", undefined],
])("reads the decision %j as %s", (decision, expected) => expect(normalizeRouteDecision(decision)).toBe(expected));

/**
 * The quote contains the match "缓缓" of the lint report below, which confirms the finding. With
 * "月色" nothing confirms it.
 */
const block = { severity: "block", quote: "他 缓缓抬头", source: "lint" };
const lint_report = { issues: [{ ruleId: "slow", match: "缓缓" }], densityIssues: [] };
// Only a block in a narrative dimension that lint does not confirm changes the decision. The first
// case has a matching quote but no lint source, so it still goes to the author.
test.each([
  ["of taste", "叙事节奏", { ...block, source: undefined }, "escalate_user"],
  ["that no rule has hit", "文风", { ...block, quote: "月色" }, "escalate_user"],
  ["that a rule has hit", "文风", block, "accept_as_truth"],
  ["that is small", "文风", { ...block, source: "agent", severity: "warn" }, "accept_as_truth"],
  ["of fact", "连续性", { ...block, source: "agent" }, "accept_as_truth"],
])("an objection %s in the dimension %s", async (_, name, finding, decision) => {
  const review = { dimensions: [{ name: "空" }, { name, findings: [null, finding] }] };
  const { artifact } = await route(
    { decision: "通过", reason: "可发", deviation: false },
    { "review.latest": review, lint_report },
  );
  expect(artifact).toEqual({ decision, reason: "可发", deviation: false });
});

test("an unknown decision ends in an error", async () => {
  const { stateKey, artifact } = await route({ decision: "reject", reason: "差" });
  // The error is filed under the node id, so no route decision is stored.
  expect(stateKey).toBe("route-agent");
  expect(artifact).toMatchObject({ error: true, message: expect.stringContaining('route decision "reject" (exp') });
});
