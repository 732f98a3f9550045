/*
 * Checks that a chosen model survives the way into an option value and back, and that a choice no
 * longer on offer still gets an option to show.
 */
import { expect, it } from "vitest";
import { buildEnabledModelOptions, modelOptionValue, readModelOption, staleOption } from "./model-options";

const model = (id: string, enabled = true) => ({ id, alias: `${id}!`, capability: "text" as const, enabled });
const key = (id: string, ...models: ReturnType<typeof model>[]) => ({
  id,
  name: `${id} house`,
  protocol: "openai-compatible" as const,
  apiKey: "",
  models,
});

it("reads back every model, also one with colons in its id", () => {
  for (const modelId of ["m", "vendor::m", "a:b"]) {
    // With "vendor::m" the value is "key_001::vendor::m". The first pair is at 7, so all that
    // follows it returns as the model id.
    const ref = { keyId: "key_001", modelId };
    expect(readModelOption(modelOptionValue(ref))).toEqual(ref);
  }
  // "::m" has its pair at 0, which would mean an empty key id, so it counts as no choice.
  for (const value of ["", "m", "::m"]) expect(readModelOption(value)).toBeUndefined();
});

it("keeps a choice in sight whose model is off or gone", () => {
  // Provider b has no model that is on, so its whole group falls away, heading included.
  const options = buildEnabledModelOptions([key("a", model("m"), model("n", false)), key("b", model("o", false))]);
  expect(options).toEqual([{ heading: "a house", options: [{ value: "a::m", label: "m!" }] }]);
  const stale = (modelId: string) => staleOption({ keyId: "a", modelId }, options, () => "已失效");
  expect(stale("m")).toEqual([]);
  expect(stale("n")).toEqual([{ value: "a::n", label: "已失效: a / n" }]);
  expect(staleOption(undefined, options, () => "")).toEqual([]);
});
