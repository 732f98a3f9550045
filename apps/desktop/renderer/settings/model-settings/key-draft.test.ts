/*
 * Checks the way from a stored provider to a draft and back, and when a draft counts as changed.
 * Generated providers must survive the round trip unchanged, and generated prices must read back
 * exactly. Fixed examples then cover trimming, the fields that each protocol keeps, each field
 * that makes a draft dirty, and the choice of free ids.
 */
import { modelConfigSaveSchema } from "@tessary/shared-contracts";
import { assert, constantFrom, dictionary, integer, option, property, record, stringMatching } from "fast-check";
import { describe, expect, it, test } from "vitest";
import {
  draftNum,
  draftToKey,
  emptyKeyDraft,
  formatParamRangeLabel,
  isKeyDirty,
  type KeyDraft,
  keyToDraft,
  nextKeyId,
  numToStr,
  type ProviderKey,
} from "./key-draft";

/**
 * fast-check's `option` yields null by default, while the optional fields of a provider are
 * undefined when absent.
 */
const absent = { nil: undefined };
/** Down to amounts that are usually written with an exponent. */
const anyPrice = integer({ min: 0, max: 1e12 }).map((amount) => amount / 1e10);

test("a provider that was only looked at is not changed, and is saved as it was", () => {
  // The values stay within what `draftToKey` writes back. `verifySsl` is true or absent because
  // false is left out on saving, and `minKeys` is 1 because an empty set of headers is left out as
  // well.
  const anyKey = record({
    verifySsl: option(constantFrom(true), absent),
    timeoutSeconds: option(integer({ min: 1, max: 86_400 }), absent),
    customHeaders: option(
      dictionary(stringMatching(/^[A-Z][a-z]{1,8}$/), stringMatching(/^[ -~]{0,9}$/), { minKeys: 1 }),
      absent,
    ),
    temperature: option(constantFrom(0, 0.7, 1.25), absent),
    price: option(anyPrice, absent),
  });
  assert(
    property(anyKey, ({ temperature, price, ...fields }) => {
      const model: ProviderKey["models"][number] = {
        id: "m",
        alias: "M",
        capability: "text",
        enabled: true,
        ...(temperature !== undefined && { defaults: { temperature, contextWindow: 9000 } }),
        ...(price !== undefined && { pricing: { inputPerMillion: price } }),
        extraBody: { top: { k: 1 } },
      };
      const common = { id: "key_001", name: "墨池", protocol: "openai-compatible", apiKey: "" } as const;
      const key: ProviderKey = { ...common, baseUrl: "http://a.example", ...fields, models: [model] };
      const draft = keyToDraft(key);
      // Both checks are needed: the first compares the draft with the stored provider, the second
      // shows that applying it loses nothing.
      expect(isKeyDirty(draft, key)).toBe(false);
      expect(draftToKey(draft, "key_001")).toEqual(key);
    }),
  );
});

test("every number is written so that it reads back", () => {
  // The smallest step is 1 / 1e10, which JavaScript prints as "1e-10", so this also reaches the
  // branch of `numToStr` that writes the exponent out.
  assert(property(anyPrice, (price) => draftNum(numToStr(price)) === price));
  const read = { " 60 ": 60, "+60": 60, "60.0": 60, ".5": 0.5, "\u3000-1": -1 };
  for (const [text, number] of Object.entries(read)) expect(draftNum(text), text).toBe(number);
  // These are refused by the decimal form, except the 400 nines, which match it but overflow to
  // Infinity. The full-width digit fails because `\d` matches ASCII digits alone.
  for (const text of ["", "1e3", "5.", "1,000", "1 0", "0x10", "９", "9".repeat(400)]) {
    expect(draftNum(text), text).toBeUndefined();
  }
});

const noDefaults = { temperature: "", topP: "", frequencyPenalty: "", presencePenalty: "", maxOutputTokens: "" };
/**
 * Fills the fields of both protocols at once and puts blanks around many of them, so one draft
 * shows what is trimmed, what is kept and what each protocol drops.
 */
const typed: KeyDraft = {
  ...emptyKeyDraft,
  name: "   ",
  apiKey: " sk ",
  baseUrl: " http://a.example/v1//",
  cliExecutable: " agy ",
  customHeaders: [
    { row: 0, name: " X-Tag ", value: " a " },
    { row: 1, name: " ", value: "b" },
  ],
  timeoutSeconds: "30",
  streamingDisabled: true,
  verifySsl: true,
  models: [
    {
      id: " m ",
      alias: " ",
      capability: "text",
      enabled: true,
      extraBody: '{"a":1}',
      defaults: { ...noDefaults, temperature: "1", contextWindow: "9000" },
      pricing: { inputPerMillion: "2", outputPerMillion: "", cachedInputPerMillion: "" },
    },
  ],
};

describe("what is applied", () => {
  const model = { id: "m", alias: "m", capability: "text", enabled: true, pricing: { inputPerMillion: 2 } };

  it("is trimmed where blanks mean nothing, and kept letter for letter where they may", () => {
    // The blank name falls back to the id, and the header without a name disappears. The address
    // loses both closing slashes but keeps its leading blank, as do the credential and the header
    // value.
    expect(draftToKey(typed, "key_007")).toEqual({
      id: "key_007",
      name: "key_007",
      protocol: "openai-compatible",
      apiKey: " sk ",
      baseUrl: " http://a.example/v1",
      customHeaders: { "X-Tag": " a " },
      timeoutSeconds: 30,
      streamingDisabled: true,
      verifySsl: true,
      models: [{ ...model, defaults: { temperature: 1, contextWindow: 9000 }, extraBody: { a: 1 } }],
    });
  });

  it("holds only what a command-line agent can use, though the draft keeps the rest", () => {
    const key = draftToKey({ ...typed, protocol: "antigravity-cli" }, "key_007");
    // The credential is emptied, and address, headers, timeout, streaming flag, temperature and
    // extra body are gone. `verifySsl`, the pricing and the context window remain.
    expect(key).toEqual({
      id: "key_007",
      name: "key_007",
      protocol: "antigravity-cli",
      apiKey: "",
      cliExecutable: "agy",
      verifySsl: true,
      models: [{ ...model, defaults: { contextWindow: 9000 } }],
    });
    expect(modelConfigSaveSchema.safeParse({ keys: [key] }).error).toBeUndefined();
  });
});

test("a draft is changed once it holds something that would be lost", () => {
  // The id is set, so the empty fallback reaches just the name, which becomes "". Headers start
  // empty so that the cases below add the first one.
  const stored = draftToKey({ ...typed, id: "key_001", customHeaders: [] }, "");
  const draft = keyToDraft(stored);
  const isDirty = (fields: Partial<KeyDraft>) => isKeyDirty({ ...draft, ...fields }, stored);
  expect(isDirty({ customHeaders: [{ row: 0, name: " ", value: "x" }] })).toBe(false);
  expect(isDirty({ customHeaders: [{ row: 0, name: "A", value: "" }] })).toBe(true);

  const [model] = draft.models as [KeyDraft["models"][number]];
  // `Required` makes the compiler ask for a differing value for each field, so a new field of the
  // draft cannot be forgotten here. The id is left out because `isKeyDirty` does not compare it.
  const others: Required<Omit<KeyDraft, "id">> = {
    name: "灯",
    protocol: "anthropic-compatible",
    apiKey: "sk-new",
    baseUrl: "http://b.example",
    cliExecutable: "agy",
    customHeaders: [{ row: 0, name: "B", value: "" }],
    timeoutSeconds: "9",
    streamingDisabled: false,
    verifySsl: false,
    models: [],
  };
  for (const [name, other] of Object.entries(others)) expect(isDirty({ [name]: other }), name).toBe(true);
  const othersOfModel: typeof model = {
    id: "n",
    alias: "n",
    capability: "image",
    enabled: false,
    defaults: { ...model.defaults, topP: "1" },
    extraBody: "{}",
    pricing: { ...model.pricing, outputPerMillion: "1" },
  };
  for (const [name, other] of Object.entries(othersOfModel))
    expect(isDirty({ models: [{ ...model, [name]: other }] }), `${name} of a model`).toBe(true);

  const isNewDirty = (fields: Partial<KeyDraft>) => isKeyDirty({ ...emptyKeyDraft, ...fields }, undefined);
  // Choosing a protocol or an address in a new form does not count as a change.
  expect(isNewDirty({ protocol: "anthropic-compatible", baseUrl: "http://a" })).toBe(false);
  expect(isNewDirty({ name: " " })).toBe(true);
});

test("ids fill the first gap, and ranges read well with a minus", () => {
  const keys = (...ids: string[]) => ids.map((id) => ({ id }));
  expect(nextKeyId([])).toBe("key_001");
  expect(nextKeyId(keys("key_001", "key_003"))).toBe("key_002");
  // With 999 ids taken, the number grows to four digits, since padding sets a least width and cuts
  // nothing.
  expect(nextKeyId(keys(...Array.from({ length: 999 }, (_, at) => `key_${String(at + 1).padStart(3, "0")}`)))).toBe(
    "key_1000",
  );
  expect(
    [
      { min: 0, max: 1 },
      { min: -1, max: 1 },
    ].map(formatParamRangeLabel),
  ).toEqual(["0–1", "-1 – 1"]);
});
