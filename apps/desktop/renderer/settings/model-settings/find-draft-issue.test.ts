/*
 * Checks `findKeyDraftIssue` by laying a few fields over an empty draft and comparing the first
 * issue it reports. The small builders below each return a partial draft, so a table row holds
 * just the value under test. The last test looks at the values that go with the key.
 */
import { expect, it } from "vitest";
import { findKeyDraftIssue } from "./find-draft-issue";
import { emptyKeyDraft, emptyModelDefaults, emptyModelPricing, type KeyDraft, type ModelEntryDraft } from "./key-draft";

const headers = (...names: string[]): Partial<KeyDraft> => ({
  customHeaders: names.map((name, row) => ({ row, name, value: "" })),
});
/**
 * `fields` is spread last, so it overrides the valid defaults. Each call returns a whole `models`
 * list, so spreading two of these results into one draft keeps the later one alone.
 */
const model = (fields: Partial<ModelEntryDraft>): Partial<KeyDraft> => ({
  models: [
    {
      id: "m",
      alias: "M",
      capability: "text",
      enabled: true,
      extraBody: "",
      defaults: emptyModelDefaults,
      pricing: emptyModelPricing,
      ...fields,
    },
  ],
});
const setting = (fields: Partial<ModelEntryDraft["defaults"]>) =>
  model({ defaults: { ...emptyModelDefaults, ...fields } });
const price = (inputPerMillion: string) => model({ pricing: { ...emptyModelPricing, inputPerMillion } });

// Each row holds a title, the fields laid over the empty draft, and the expected text key, where
// undefined means that the draft passes.
it.each<[string, Partial<KeyDraft>, string | undefined]>([
  ["a blank header row counts as none", headers(" ", " "), undefined],
  ["a header name with a blank in it", headers("X Tag"), "settings.customHeaderNameInvalid"],
  ["one header in two spellings", headers("X-Tag", "x-tag"), "settings.customHeaderNameDuplicate"],
  ["no number", setting({ topP: "high" }), "settings.modelParamNumberInvalid"],
  ["half a token", setting({ contextWindow: "0.5" }), "settings.modelParamIntegerInvalid"],
  ["no token", setting({ maxOutputTokens: "0" }), "settings.modelParamIntegerInvalid"],
  ["too hot", setting({ temperature: "2.1" }), "settings.modelParamRangeInvalid"],
  ["a free model", price("0"), undefined],
  ["a model that pays", price("-0.01"), "settings.pricingRangeInvalid"],
  ["an empty extra body", model({ extraBody: " {} " }), undefined],
  ["a list as extra body", model({ extraBody: "[1]" }), "settings.extraBodyInvalid"],
  ["nothing as extra body", model({ extraBody: "null" }), "settings.extraBodyInvalid"],
  ["half an extra body", model({ extraBody: "{" }), "settings.extraBodyInvalid"],
  ["a time in another form", { timeoutSeconds: "1e3" }, "settings.modelParamNumberInvalid"],
  ["half a second", { timeoutSeconds: ".5" }, "settings.modelParamIntegerInvalid"],
  ["more than a day", { timeoutSeconds: "86401" }, "settings.modelParamRangeInvalid"],
  [
    "a hidden field of the other protocol",
    { protocol: "antigravity-cli", ...setting({ topP: "9" }) },
    "settings.modelParamRangeInvalid",
  ],
])("%s", (_, fields, key) => {
  // The empty draft has no issue of its own, so whatever is found comes from the row's fields.
  expect(findKeyDraftIssue({ ...emptyKeyDraft, ...fields })?.key).toBe(key);
});

it("names the place and the limits", () => {
  const draft = { ...emptyKeyDraft, id: "key_001", timeoutSeconds: "0" };
  // The name is empty, so the id stands in for it. "0" is a whole number but below 1, which makes
  // it a range issue that carries both limits.
  expect(findKeyDraftIssue(draft)?.values).toEqual({ model: "key_001", field: "timeoutSeconds", min: 1, max: 86_400 });
});
