/*
 * Checks how a reference to a model becomes something that can be called, using configurations
 * held in memory and no network. Most lookups run over one shared configuration whose keys are
 * usable or broken in different ways, so the order of its keys decides many of the results. Tests
 * that need other keys pass their own configuration or build new lookups.
 */
import type { ApiKeyEntry, DiscoveredModel, ModelConfig } from "@tessary/shared-contracts";
import { describe, expect, it } from "vitest";
import { modelsInMemory } from "../../../../../../tests/support/models-in-memory";
import { ModelResolutionError } from "./resolve-model";

const model = (id: string, more: Partial<DiscoveredModel> = {}): DiscoveredModel => ({
  id,
  alias: `${id} 别名`,
  capability: "text",
  enabled: true,
  ...more,
});
const key = (id: string, models: DiscoveredModel[], more: Partial<ApiKeyEntry> = {}): ApiKeyEntry => ({
  id,
  name: `钥匙 ${id}`,
  protocol: "openai-compatible",
  baseUrl: "https://models.example",
  apiKey: "secret",
  models,
  ...more,
});

/**
 * `off` has nothing enabled, `blank` lacks an address, `open` a credential and `agent` its
 * program. That leaves `house` and `shelf` as the keys that can be called.
 */
const config: ModelConfig = {
  keys: [
    key("off", [model("gone", { enabled: false })]),
    key("house", [model("painter", { capability: "image" }), model("writer"), model("gone", { enabled: false })]),
    key("blank", [model("writer"), model("embed-small", { capability: "embedding" })], { baseUrl: " ", apiKey: "" }),
    key("open", [model("writer"), model("embed-large", { capability: "embedding" })], { apiKey: "" }),
    key("agent", [model("gemini-3-pro")], { protocol: "antigravity-cli", baseUrl: undefined, apiKey: undefined }),
    key("shelf", [model("embed-large", { capability: "embedding" })]),
  ],
};
const { resolveModel, ...lookups } = modelsInMemory(() => config);

// A `default` key means the first one with an enabled model, so `off` is skipped. Within it a
// known model id is honoured, and an unknown one falls back to the first enabled model, `painter`,
// although that makes images.
it.each([
  ["default", "default", "painter"],
  ["", "", "painter"],
  ["default", "writer", "writer"],
  ["default", "nobody-has-this", "painter"],
  ["house", "writer", "writer"],
])("finds %j/%j as %s of the first key that works", (keyId, modelId, found) => {
  expect(resolveModel({ keyId, modelId })).toMatchObject({ keyId: "house", modelId: found });
});

// Under a key that is named outright nothing is substituted: even `default` is then looked up as
// an ordinary model id.
it.each([
  ["nobody", "writer", "Model ref points to unknown key 'nobody'"],
  ["house", "default", "Model 'default' not found in key '钥匙 house'"],
  ["house", "gone", "Model 'gone 别名' is disabled in key '钥匙 house'. Select an enabled model."],
  ["blank", "writer", "HTTP-form key '钥匙 blank' is missing its baseUrl — fix the key in settings"],
  ["open", "writer", "HTTP-form key '钥匙 open' is missing its apiKey — fix the key in settings"],
  ["agent", "gemini-3-pro", "CLI-form key '钥匙 agent' is missing its cliExecutable path — fix the key in settings"],
])("says what is wrong with %s/%s", (keyId, modelId, message) => {
  expect(() => resolveModel({ keyId, modelId })).toThrow(new ModelResolutionError(message));
});

it("joins what the key, the model and the catalogue say", () => {
  // The entered window must win over the catalogue's, while the output limit, which is not entered
  // here, is filled in.
  const defaults = { contextWindow: 65_536, temperature: 0.7 };
  const seeing = model("gemini-3-pro", { defaults, extraBody: {}, pricing: { inputPerMillion: 1 } });
  const refOf = (keyId: string) => ({ keyId, modelId: "gemini-3-pro" });
  const cli = key("cli", [seeing], { protocol: "antigravity-cli", baseUrl: undefined, cliExecutable: "/bin/agy" });
  const keys = [key("http", [seeing], { customHeaders: {}, verifySsl: true }), cli];

  const overHttp = resolveModel(refOf("http"), { keys });
  expect(overHttp).toMatchObject({ vision: true, verifySsl: true, defaultTemperature: 0.7, thinkingKind: "gemini" });
  expect(overHttp.limits).toMatchObject({ contextWindow: 65_536, maxOutputTokens: expect.any(Number) });
  // Empty objects for headers and extra body come out as undefined, as if they had not been set.
  expect(overHttp).toMatchObject({ customHeaders: undefined, extraBody: undefined, cliExecutable: undefined });
  // Same model, but reached through the command-line agent it counts as unable to see, and the
  // absent address becomes an empty string.
  expect(resolveModel(refOf("cli"), { keys })).toMatchObject({ vision: undefined, baseUrl: "", apiKey: "secret" });
});

describe("a model for a purpose", () => {
  it("is the chosen one, else the first that can be called", () => {
    const chosen = { keyId: "shelf", modelId: "embed-large" };
    expect(lookups.resolveEmbeddingModel({ ...config, embeddingModel: chosen })).toMatchObject(chosen);
    const deleted = { keyId: "deleted", modelId: "embed-large" };
    // The deleted key does not resolve, so the search starts over. `blank` and `open` offer
    // embeddings too and come earlier, but neither can be called, which leaves `shelf`.
    expect(lookups.resolveEmbeddingModel({ ...config, embeddingModel: deleted })).toMatchObject({ keyId: "shelf" });
    // `painter` stands first in `house` but makes images, so the search for text goes on to
    // `writer`.
    expect(lookups.resolveSummaryModel()).toMatchObject({ keyId: "house", modelId: "writer" });
    expect(lookups.resolveRerankModel()).toBeUndefined();
  });

  it("brings the context window that the author has entered for it", () => {
    const slot = { keyId: "long", modelId: "writer" };
    const contextWindow = 200_000;
    const withWindow = { keys: [key("long", [model("writer", { defaults: { contextWindow } })])] };
    const { enrichSlotAssignment, automaticWindowTokens } = modelsInMemory(() => withWindow);
    expect(enrichSlotAssignment(slot)).toEqual({ ...slot, contextWindowTokens: contextWindow });
    expect(enrichSlotAssignment(undefined)).toBeUndefined();
    expect(automaticWindowTokens()).toBe(contextWindow);
    // Without keys the lookup fails inside, and the caller gets undefined rather than an error.
    expect(modelsInMemory(() => ({ keys: [] })).automaticWindowTokens()).toBeUndefined();
    // No window was entered for this model, so the slot comes back without one; no catalogue value
    // is put in its place.
    expect(lookups.enrichSlotAssignment({ keyId: "house", modelId: "writer" })).toEqual({
      keyId: "house",
      modelId: "writer",
    });
  });
});
