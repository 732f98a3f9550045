/*
 * Checks the edges of the model schemas: what parsing drops, what it refuses and at which path it
 * reports the refusal. Most cases start from a small valid record and change one part, so a
 * failure points to that part. Parsing goes mainly through `safeParse`, which returns the issues
 * instead of throwing.
 */
import { describe, expect, test } from "vitest";
import { textGenerationRequestSchema, textGenerationResponseSchema } from "./generation-request";
import { apiKeyEntrySchema, modelConfigSaveSchema } from "./model-configuration";
import { modelDefaultsSchema } from "./model-defaults";
import { thinkingControlSchema } from "./model-reference";
import { taskModelRecordSchema } from "./task-model-slots";

const messages = [{ role: "user", content: "写下一章" }];
/**
 * `extra` is spread last, so a case can replace `messages` as well as add fields.
 */
const request = (extra: object) => textGenerationRequestSchema.safeParse({ model: "m", messages, ...extra });

describe("a text request", () => {
  test("drops labels that say nothing", () => {
    // The empty labels become undefined, the session id is trimmed to "s1", and `unknown` is
    // stripped because the schema does not declare it. `toEqual` ignores properties that are
    // undefined.
    const parsed = request({ sessionKey: "", taskType: "", sessionId: "  s1 ", unknown: 1 });
    expect(parsed.data).toEqual({ model: "m", messages, sessionId: "s1" });
    // Trimming runs before the label rule, so blanks shrink to an empty text and then to
    // undefined.
    expect(request({ sessionId: "   " }).data?.sessionId).toBeUndefined();
  });

  // The last row passes although `toolName` is no declared field: undeclared keys are stripped,
  // not refused.
  test.each([
    [{ temperature: 2 }, true],
    [{ temperature: 2.01 }, false],
    [{ maxTokens: 0 }, false],
    [{ messages: [] }, false],
    [{ messages: [{ role: "user", content: [] }] }, false],
    [{ messages: [{ role: "system", content: [{ type: "text", text: "x" }] }] }, false],
    [{ messages: [{ role: "tool", toolCallId: "c", content: "ok", toolName: "read_file" }] }, true],
  ])("%j is accepted: %s", (extra, accepted) => {
    expect(request(extra).success).toBe(accepted);
  });

  test("an empty fallback trace is no trace", () => {
    // The list needs at least one entry when present; a reply without passed-over models leaves
    // the field out.
    expect(textGenerationResponseSchema.safeParse({ model: "m", text: "", fallbackTrace: [] }).success).toBe(false);
  });
});

test("a custom thinking level names its tier", () => {
  // The refinement sets this path itself, so a form can mark the missing field rather than the
  // whole control.
  expect(thinkingControlSchema.safeParse({ level: "custom" }).error?.issues[0]?.path).toEqual(["custom"]);
});

test("slots are a closed list of which any part may be set", () => {
  const assignment = { keyId: "k", modelId: "m" };
  expect(taskModelRecordSchema.safeParse({ dialogue: assignment }).success).toBe(true);
  expect(taskModelRecordSchema.safeParse({ other: assignment }).success).toBe(false);
  // A slot's `thinking` has no "custom" level; its free text goes in `thinkingCustom`.
  expect(taskModelRecordSchema.safeParse({ dialogue: { ...assignment, thinking: "custom" } }).success).toBe(false);
});

describe("a key entry", () => {
  // Names no protocol, so the default "openai-compatible" applies and the entry is checked by the
  // HTTP rules.
  const http = { id: "k", name: "主力", baseUrl: "https://models.invalid/v1", apiKey: "secret", models: [] };
  const cli = { id: "c", name: "命令行", protocol: "antigravity-cli", cliExecutable: "agy", models: [] };
  const model = { id: "m", capability: "text", alias: "m", enabled: true };
  // Gives undefined for an accepted entry, which is what the rows below expect where nothing is
  // refused.
  const paths = (entry: object) =>
    apiKeyEntrySchema.safeParse(entry).error?.issues.map((issue) => issue.path.join("."));

  // Paths are compared in order: for the command-line key the rules report `baseUrl` before
  // `timeoutSeconds`.
  test.each([
    [http, undefined],
    [{ ...http, apiKey: "" }, ["apiKey"]],
    [{ ...http, baseUrl: "http://localhost:11434" }, undefined],
    [{ ...http, baseUrl: "localhost:11434" }, ["baseUrl"]],
    [{ ...http, customHeaders: { "Content-Type": "x" } }, ["customHeaders.Content-Type"]],
    [{ ...http, customHeaders: { "X-A": "a\nb" } }, ["customHeaders.X-A"]],
    [{ ...http, timeoutSeconds: 86_401 }, ["timeoutSeconds"]],
    [cli, undefined],
    [{ ...cli, baseUrl: "https://models.invalid", timeoutSeconds: 5 }, ["baseUrl", "timeoutSeconds"]],
    [{ ...cli, models: [{ ...model, defaults: { contextWindow: 200_000 } }] }, undefined],
    [{ ...cli, models: [{ ...model, defaults: { temperature: 1 } }] }, ["models.0.defaults.temperature"]],
  ])("%j is refused at %j", (entry, refusedAt) => {
    expect(paths(entry)).toEqual(refusedAt);
  });

  test("keeps its stored credential when saved with an empty key text, and forgets the preset", () => {
    // `activePreset` is not part of the save schema, so parsing strips it.
    const saved = modelConfigSaveSchema.parse({ keys: [{ ...http, apiKey: "" }], activePreset: "night" });
    expect(saved.keys[0]).toMatchObject({ protocol: "openai-compatible", apiKey: "" });
    expect(saved).not.toHaveProperty("activePreset");
  });
});

test("defaults of a model carry something", () => {
  expect(modelDefaultsSchema.safeParse({}).success).toBe(false);
});
