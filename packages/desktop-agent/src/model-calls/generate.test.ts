/*
 * Checks two stages of a model call: how a kind of work finds its assigned model and call options,
 * and what generate then hands to the gateway. Both the slot resolver and the gateway function are
 * module state, set by the tests.
 */
import type { SlotAssignment, TaskModelSlot } from "@tessary/shared-contracts";
import { afterEach, expect, it, vi } from "vitest";
import type { GenerateTextFunction } from "../contracts/production-functions";
import { generate, setGenerateTextFn } from "./generate";
import {
  assignmentCallOptions,
  assignmentContextWindowTokens,
  resolveTaskModel,
  resolveTaskModelForAgent,
  setTaskSlotResolver,
} from "./task-slots";

const assigned: Partial<Record<TaskModelSlot, SlotAssignment>> = {
  "review-judge": {
    keyId: "k",
    modelId: "deepseek-v4",
    thinking: "auto",
    fallbacks: [
      { keyId: "k2", modelId: "m2", thinking: "high" },
      { keyId: "k3", modelId: "m3", thinkingCustom: "4096" },
    ],
  },
};
// Takes the assignments away again, so that they do not leak into a later test.
afterEach(() => setTaskSlotResolver(() => undefined));

it("sends a kind of work to the model that the author gave it, or to that of its kin", () => {
  expect(resolveTaskModel("route-judge")).toBeUndefined();
  setTaskSlotResolver((slot) => assigned[slot]);
  // Only review-judge has an assignment, so toBe shows that the very same object is passed on, not
  // a copy.
  expect(resolveTaskModel("route-judge")).toBe(assigned["review-judge"]);
  expect(resolveTaskModelForAgent("brief-reviewer-agent")).toBe(assigned["review-judge"]);
  expect(resolveTaskModel("dispatch")).toBeUndefined();
  // A plain object lookup would find the inherited constructor here; an unknown agent must give
  // undefined.
  expect(resolveTaskModelForAgent("constructor")).toBeUndefined();

  // The "auto" setting yields no thinking option, a named level is passed on, and a custom value
  // becomes the level "custom" with its text beside it.
  expect(assignmentCallOptions(assigned["review-judge"])).toEqual({
    modelRef: { keyId: "k", modelId: "deepseek-v4" },
    fallbacks: [
      { ref: { keyId: "k2", modelId: "m2" }, thinking: { level: "high" } },
      { ref: { keyId: "k3", modelId: "m3" }, thinking: { level: "custom", custom: "4096" } },
    ],
  });
  const own = { keyId: "k", modelId: "o3", contextWindowTokens: 64_000 };
  // The author's own number wins over the 200_000 that is found for this model without it.
  expect(assignmentContextWindowTokens(own)).toBe(64_000);
  expect(assignmentContextWindowTokens({ ...own, contextWindowTokens: undefined })).toBe(200_000);
});

it("asks the gateway with no more than it was told", async () => {
  const gateway = vi.fn<GenerateTextFunction>(async () => ({ model: "m", text: "好" }));
  setGenerateTextFn(gateway);
  const { signal: abort } = new AbortController();
  const call = { messages: [], systemPrompt: "", tools: [], abort };
  // Blank texts and an empty fallback list must count as not given.
  const blank = { sessionId: "  ", taskType: "", sessionKey: "", fallbacks: [] };
  expect(await generate({ ...call, ...blank })).toEqual({ content: "好", finishReason: "stop" });
  const automatic = { keyId: "default", modelId: "default" };
  const request = { model: "default", messages: [{ role: "system", content: "" }] };
  // toEqual ignores keys that are undefined, so this shows that no blank value got through. The
  // third argument is undefined because the call has no callbacks.
  expect(gateway.mock.calls).toEqual([[{ ref: automatic, request }, abort, undefined]]);
});
