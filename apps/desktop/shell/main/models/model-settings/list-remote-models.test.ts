/*
 * Asks the application for the models that a provider offers, with details typed in by hand or
 * with the id of a stored key, and checks both the list and the credential that the local server
 * received. The setup stores one HTTP key and one command-line key, which has no address to ask.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { RemoteModelsRequest } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";

let home: string;
let provider: ModelServer;
let application: ApplicationInMemory;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "model-lists-"));
  provider = await startModelServer({ models: ["writer-large", "bge-m3"] });
  application = await startApplicationInMemory(home);
  const house = { name: "主力", protocol: "openai-compatible" as const, baseUrl: provider.address, models: [] };
  await application.ask("config:save-model", {
    keys: [
      { ...house, id: "house", apiKey: "sk-house", customHeaders: { "X-Team": "novel" } },
      { ...house, id: "cli", protocol: "antigravity-cli", baseUrl: undefined, apiKey: "", cliExecutable: "agy" },
    ],
  });
});
afterEach(async () => {
  application.quit();
  await provider.close();
  rmSync(home, { recursive: true });
});

const list = (request: RemoteModelsRequest) => application.ask("model:list-remote-models", request);

it("lists what a key offers, before and after the key is stored", async () => {
  // The second matcher accepts whatever stands for "bge-m3", but the list must still have exactly
  // two entries.
  const offered = [expect.objectContaining({ id: "writer-large", capability: "text" }), expect.anything()];
  const entered = { baseUrl: provider.address, apiKey: "sk-entered" };
  expect(await list(entered)).toEqual(offered);
  expect(await list({ ...entered, protocol: "anthropic-compatible" })).toEqual(offered);

  // The stored key has to win over the address and credential sent beside its id. Otherwise a
  // request could direct the stored credential to another address.
  const elsewhere = { keyId: "house", baseUrl: "http://127.0.0.1:9", apiKey: "sk-other" };
  expect(await list(elsewhere), "the stored credential goes to the stored address only").toEqual(offered);
  // In the order of the three calls: the second used the Anthropic protocol, which carries its key
  // in `x-api-key` and not as a bearer token.
  expect(provider.requests.map(({ headers }) => headers.authorization ?? headers["x-api-key"])).toEqual([
    "Bearer sk-entered",
    "sk-entered",
    "Bearer sk-house",
  ]);
  // Saved as `X-Team`, but Node gives incoming header names in lower case.
  expect(provider.requests.at(-1)?.headers).toMatchObject({ "x-team": "novel" });
});

it("says why a list cannot be fetched", async () => {
  await expect(list({ keyId: "gone" })).rejects.toThrow("Model key 'gone' not found");
  await expect(list({ keyId: "cli" })).rejects.toThrow("Model key 'cli' has no HTTP baseUrl/apiKey");
  await expect(list({ baseUrl: provider.address, apiKey: "" })).rejects.toThrow("baseUrl and apiKey are required");
  provider.scriptFor("models", { status: 401, body: { error: { message: "no such key" } } } as never);
  await expect(list({ keyId: "house" })).rejects.toThrow(/no such key|401/);

  // The setup's key stays on disk in the same home folder, so the new run finds it but cannot open
  // it. The list is then refused with the reason, and the 401 scripted above plays no part.
  application.quit();
  application = await startApplicationInMemory(home, { credentialsAvailable: false });
  await expect(list({ keyId: "house" })).rejects.toThrow("系统钥匙串没有解锁");
});
