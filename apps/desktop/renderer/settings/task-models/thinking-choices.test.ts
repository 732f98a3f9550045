/*
 * Covers which thinking settings a model gets under each protocol, what the select shows for a
 * stored policy, when a typed value may be stored and how token limits are written. Nothing is
 * mocked, so the cases depend on the model profiles in the shared contracts.
 */
import type { ModelProtocol } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import {
  formatTokenLimit,
  policyOfCustom,
  slotThinkingInfo,
  type ThinkingInfo,
  type ThinkingPolicy,
  thinkingSelectValue,
} from "./thinking-choices";

/**
 * Leaving the protocol out stands for a model whose key no longer exists.
 */
const infoOf = (modelId: string, protocol?: ModelProtocol) => slotThinkingInfo({ keyId: "k", modelId }, protocol);

it("offers levels only where the protocol carries them", () => {
  // Claude kinds carry levels only over the Anthropic protocol, while `deepseek-v4` passes on both
  // sides of that check.
  expect(infoOf("claude-sonnet-4-5", "openai-compatible")?.isBlocked).toBe(true);
  expect(infoOf("claude-sonnet-4-5", "antigravity-cli")?.isBlocked).toBe(true);
  expect(infoOf("claude-sonnet-4-5", "anthropic-compatible")?.isBlocked).toBe(false);
  expect(infoOf("deepseek-v4", "openai-compatible")?.isBlocked).toBe(false);
  expect(infoOf("deepseek-v4", "anthropic-compatible")?.isBlocked).toBe(false);
  expect(infoOf("claude-sonnet-4-5")?.isBlocked, "its key is gone").toBe(false);
  expect(infoOf("gemini-3", "openai-compatible")?.isBlocked, "it has no levels to block").toBe(false);
  // A model without a known thinking kind gets no info at all, which is different from info that
  // is blocked.
  expect(infoOf("unheard-of", "openai-compatible")).toBeUndefined();
});

// Each row holds a title, the model, the stored policy, the draft and the value expected in the
// select. An empty draft still counts as typing, because only undefined means that there is none.
// The last two policies are illegal for their models and therefore show as "auto".
it.each<[string, string, ThinkingPolicy, string | undefined, string]>([
  ["a stored level", "deepseek-v4", { thinking: "high" }, undefined, "high"],
  ["none", "deepseek-v4", {}, undefined, "auto"],
  ["a value of the author's own", "deepseek-v4", { thinkingCustom: "xhigh" }, undefined, "custom"],
  ["one that is being typed over a level", "deepseek-v4", { thinking: "high" }, "", "custom"],
  ["off, for a model that always thinks", "glm-5.3", { thinking: "off" }, undefined, "auto"],
  ["a custom value for a model that takes none", "kimi-k2", { thinkingCustom: "low" }, undefined, "auto"],
])("shows %s", (_, modelId, stored, draft, shown) => {
  expect(thinkingSelectValue(infoOf(modelId, "openai-compatible") as ThinkingInfo, stored, draft)).toBe(shown);
});

it("stores a custom value only as the model takes it", () => {
  // The blanks are trimmed first, then the check turns "4096.0" into "4096", and that form is
  // stored.
  expect(policyOfCustom("claude-budget", " 4096.0 ")).toEqual({ thinkingCustom: "4096" });
  expect(policyOfCustom("claude-budget", "1023")).toBeUndefined();
  expect(policyOfCustom("deepseek-v4", "hard")).toBeUndefined();
  // A blank value gives an empty policy, which clears the custom value; undefined is kept for
  // refused input.
  expect(policyOfCustom("deepseek-v4", " ")).toEqual({});
});

it("writes limits in the unit that divides them", () => {
  // 128000 is 125 × 1024 and reads "125K", while 100000 divides only by 1000. 1048576 would read
  // "1024K" if the larger unit were not tried first. 1500 fits no unit and is written out in full.
  const written = { 131072: "128K", 128000: "125K", 100000: "100K", 1000000: "1000K", 1048576: "1M", 1500: "1,500" };
  for (const [tokens, text] of Object.entries(written)) expect(formatTokenLimit(Number(tokens))).toBe(text);
});
