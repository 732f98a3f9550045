/*
 * Sends requests through the real gateway to a model server on this machine and checks which model
 * is asked and with what settings. The configuration is held in memory, and the server records the
 * bodies that the assertions read at the end. The choice of a model for a task is set for the
 * whole process, so it has to be taken back after each test.
 */
import { setTaskSlotResolver } from "@tessary/desktop-agent";
import type { ModelConfig } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../../../tests/support/model-server";
import { modelsInMemory } from "../../../../../../../tests/support/models-in-memory";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createCircuitBreaker } from "../../../models/model-gateway/circuit-breaker";
import { createImageParts } from "../../../models/model-gateway/image-parts";
import { createModelGateway } from "../../../models/model-gateway/model-gateway";
import { generateChapterFallback } from "./material-model";

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(async () => {
  // A choice left behind would still point to `chosen` in whatever runs next.
  setTaskSlotResolver(() => undefined);
  await server.close();
});

it("asks the model that the author gave to extraction, else the first one", async () => {
  const models = ["first", "chosen"].map((id) => ({ id, alias: id, capability: "text" as const, enabled: true }));
  const key = { id: "k", name: "k", protocol: "openai-compatible" as const, baseUrl: server.address, apiKey: "secret" };
  const readModelConfig = (): ModelConfig => ({ keys: [{ ...key, models }] });
  const resolution = modelsInMemory(readModelConfig);
  const { log } = createRecordedLog();
  const imageParts = createImageParts({
    models: resolution,
    readModelConfig,
    allowedPaths: { assertSafePath: () => undefined },
    // The gateway wants image parts, but these requests carry text alone, so empty answers will
    // do.
    listProjectDirs: () => [],
    notifyRelayProgress: () => undefined,
    log,
  });
  const gateway = createModelGateway({ models: resolution, imageParts, breaker: createCircuitBreaker(log), log });

  // One answer for each of the two calls, in their order.
  server.script("一", "二");
  expect(await generateChapterFallback(gateway, { system: "", user: "选行" })).toMatchObject({ text: "一" });
  // Answers for `extraction` alone, so a request under another slot would still reach `first`.
  setTaskSlotResolver((slot) => (slot === "extraction" ? { keyId: "k", modelId: "chosen" } : undefined));
  await generateChapterFallback(gateway, { system: "整理", user: "字幕", maxTokens: 8000 });
  // An empty system text yields no message at all, and 4096 tokens stand in where the caller names
  // no limit.
  expect(server.requests.map(({ body }) => body)).toMatchObject([
    { model: "first", messages: [{ role: "user", content: "选行" }], temperature: 0, max_tokens: 4096 },
    { model: "chosen", messages: [{ role: "system" }, { role: "user" }], temperature: 0, max_tokens: 8000 },
  ]);
});
