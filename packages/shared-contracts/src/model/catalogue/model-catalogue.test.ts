/*
 * Checks the path from a model id to what the catalogue tells of it, and the rules for custom
 * thinking values. Ids run through the real registry, so adding, moving or renaming an entry there
 * can change these results. The thinking cases go straight to `validateCustom` with a kind and do
 * not touch the registry.
 */
import { describe, expect, test } from "vitest";
import { validateCustom } from "./custom-thinking";
import { matchRegistryEntry, resolveModelInfo, resolveModelInfoWithDefaults } from "./model-info";
import { REGISTRY_ENTRIES } from "./registry-entries";

describe("the catalogue", () => {
  // "gpt-401" falls to "gpt-4*", whose star leaves "01" as the tail, hence "GPT-4 01"; a tail that
  // begins with a dot is joined without a space. "zhipu/glm-4.5" fits no pattern as a whole and is
  // found by "glm-4.5" alone.
  test.each([
    ["GPT-4o-mini", { capability: "text", alias: "GPT-4o mini", vision: true }],
    ["gpt-4-turbo", { capability: "text", alias: "GPT-4 turbo" }],
    ["gpt-401", { capability: "text", alias: "GPT-4 01" }],
    [
      "gpt-5.1",
      {
        capability: "text",
        alias: "GPT-5.1",
        thinking: "gpt5",
        limits: { contextWindow: 400_000, maxOutputTokens: 128_000 },
      },
    ],
    ["gemini-2.5-flash-image-preview", { capability: "image", alias: "Gemini 2.5-flash-image-preview" }],
    ["Kwai-Kolors/Kolors", { capability: "image", alias: "Kolors" }],
    ["doubao-seedream-4-0", { capability: "image", alias: "Seedream 4-0" }],
    ["bge-reranker-v2-m3", { capability: "rerank", alias: "BGE Reranker v2-m3" }],
    ["BAAI/bge-reranker-v2-m3", { capability: "rerank", alias: "bge-reranker-v2-m3" }],
    ["bge-m3", { capability: "embedding", alias: "BGE m3" }],
    ["nomic-embed-text", { capability: "embedding", alias: "Embedding nomic-embed-text" }],
    ["claude-sonnet-4-6", { capability: "text", alias: "Claude sonnet-4-6", thinking: "claude-4x", vision: true }],
    ["zhipu/glm-4.5", { capability: "text", alias: "glm-4.5", thinking: "glm-dynamic-basic" }],
    ["vendor/some-model", { capability: "text", alias: "some-model" }],
  ])("knows %s", (modelId, info) => {
    // The whole object is compared, so a row without limits or thinking also states that the model
    // has none.
    expect(resolveModelInfo(modelId)).toEqual(info);
  });

  test("hides no family behind a more general one", () => {
    // Without its stars a pattern becomes the shortest id it takes: "gpt-4o*" gives "gpt-4o",
    // which "gpt-4*" would catch if it stood first. Comparing by identity works because the lookup
    // returns the table's own objects.
    const hidden = REGISTRY_ENTRIES.filter((entry) => matchRegistryEntry(entry.pattern.replaceAll("*", "")) !== entry);
    expect(hidden).toEqual([]);
  });

  test("the author's limits replace its own one by one", () => {
    const limitsOf = (id: string) => resolveModelInfoWithDefaults(id, { contextWindow: 65_536 }).limits;
    // Only the context window is overridden; the output ceiling still comes from the
    // "claude-opus-5*" entry.
    expect(limitsOf("claude-opus-5")).toEqual({ contextWindow: 65_536, maxOutputTokens: 131_072 });
    expect(limitsOf("unheard-of")).toEqual({ contextWindow: 65_536 });
  });
});

// A ceiling replaces the family's maximum with one token less than itself: 64,000 lets 40000 pass,
// while 8192 allows at most 8191.
test.each([
  ["claude-5", "xhigh", undefined, "xhigh"],
  ["openai-o", "xhigh", undefined, /unsupported thinking tier 'xhigh' for openai-o \(allowed: low, medium, high\)/],
  ["kimi-k2", "low", undefined, /does not support custom/],
  ["claude-budget", " 2e3 ", undefined, "2000"],
  ["claude-budget", "1500.5", undefined, /integer between 1024 and 32768/],
  ["claude-budget", "40000", undefined, /integer between 1024 and 32768/],
  ["claude-budget", "40000", 64_000, "40000"],
  ["claude-budget", "8192", 8192, /integer between 1024 and 8191/],
] as const)("%s with the thinking value %j under an output ceiling of %s", (kind, value, maxOutputTokens, expected) => {
  const check = validateCustom(kind, value, { maxOutputTokens });
  // An accepted value is compared in its normalised form, so " 2e3 " has to come back as "2000".
  if (typeof expected === "string") expect(check).toEqual({ ok: true, value: expected });
  else expect(check).toEqual({ ok: false, reason: expect.stringMatching(expected) });
});
