import type { ModelProtocol, ThinkingControl, ThinkingKind } from "@tessary/shared-contracts";
import { beforeEach, expect, test, vi } from "vitest";
import { mergeExtraBody } from "./extra-body";
import { applyThinkingControls } from "./thinking-controls";

let warn: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  warn = vi.spyOn(console, "warn").mockReturnValue();
  warn.mockClear();
});

function bodyFor(protocol: ModelProtocol, thinkingKind: ThinkingKind, control: ThinkingControl, ceiling?: number) {
  const body = { max_tokens: 4000, temperature: 1 };
  const limits = { maxOutputTokens: ceiling };
  applyThinkingControls(body, { keyId: "k", modelId: "m", protocol, thinkingKind, limits }, control);
  return body;
}

const plain = { max_tokens: 4000, temperature: 1 };

test.each<[ThinkingKind, ThinkingControl["level"], object]>([
  ["glm-forced-effort", "off", { ...plain, thinking: { type: "enabled" }, reasoning_effort: "low" }],
  ["glm-dynamic-basic", "high", { ...plain, thinking: { type: "enabled" } }],
  ["deepseek-v4", "medium", { max_tokens: 4000, thinking: { type: "enabled" }, reasoning_effort: "high" }],
  ["deepseek-v4", "off", { ...plain, thinking: { type: "disabled" } }],
  ["gpt5", "off", { max_tokens: 4000, reasoning_effort: "none" }],
  ["gemini", "max", plain],
  ["kimi-k3", "auto", plain],
])("OpenAI protocol: %s at %s", (kind, level, body) => {
  expect(bodyFor("openai-compatible", kind, { level })).toEqual(body);
});

test.each<[ThinkingKind, ThinkingControl["level"], object]>([
  [
    "claude-5",
    "high",
    { max_tokens: 4000, thinking: { type: "adaptive", display: "summarized" }, output_config: { effort: "high" } },
  ],
  ["claude-5", "off", { ...plain, thinking: { type: "disabled" } }],
  ["claude-budget", "high", { max_tokens: 24_576, thinking: { type: "enabled", budget_tokens: 16_384 } }],
  ["deepseek-v4", "medium", { max_tokens: 4000, reasoning: { effort: "high" }, output_config: { effort: "high" } }],
  ["deepseek-v4", "off", { ...plain, reasoning: { effort: "none" } }],
])("Anthropic protocol: %s at %s", (kind, level, body) => {
  expect(bodyFor("anthropic-compatible", kind, { level })).toEqual(body);
});

test("a value that the model does not take leaves the request as it was, and says so", () => {
  expect(bodyFor("anthropic-compatible", "claude-budget", { level: "custom", custom: "9000" }, 8192)).toEqual(plain);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("'9000' is not valid for claude-budget"));
});

test("a family that the protocol cannot steer is reported once for each key", () => {
  for (const level of ["high", "low"] as const) {
    expect(bodyFor("openai-compatible", "claude-4x", { level })).toEqual(plain);
  }
  expect(warn).toHaveBeenCalledTimes(1);
});

test("the author's extra fields win, record by record", () => {
  const body = { thinking: { type: "disabled", display: "summarized" }, stop: ["a"], temperature: 1 };
  mergeExtraBody(body, { thinking: { type: "enabled" }, stop: ["b"], temperature: null });
  expect(body).toEqual({ thinking: { type: "enabled", display: "summarized" }, stop: ["b"], temperature: null });

  mergeExtraBody(body, JSON.parse('{"__proto__":{"stray":true}}'));
  expect({}).not.toHaveProperty("stray");
});
