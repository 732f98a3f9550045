/*
 * Saves and loads the model configuration through the page's own requests, on a temporary home
 * folder, and compares what the page gets back with what lies in the key file.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let application: ApplicationInMemory;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "config-channels-"));
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

const key = {
  id: "key_001",
  name: "主力",
  protocol: "openai-compatible",
  baseUrl: "https://models.example/v1",
  apiKey: "sk-secret",
  models: [],
};

it("never gives a credential to a page, and takes the configuration back as it was given", async () => {
  const { request } = application.platform.page;
  const dialogue = { keyId: "key_001", modelId: "gpt-4o" };
  await request("config:save-model", { keys: [key], taskModels: { dialogue: { ...dialogue, fallbacks: [] } } });
  const loaded = await request("config:load-model");
  // The credential comes back as an empty text, and the empty `fallbacks` list is gone because
  // saving drops it before the check.
  expect(loaded).toEqual({ keys: [{ ...key, apiKey: "" }], taskModels: { dialogue } });
  await request("config:save-model", loaded);
  expect(await request("config:load-model")).toEqual(loaded);

  const file = join(home, ".brimel", "model", "keys", "key_001.yaml");
  const before = readFileSync(file, "utf8");
  // Kept as a promise so that both expectations below look at the same rejection.
  const refusal = request("config:save-model", {
    keys: [{ ...key, name: "改名", baseUrl: "nowhere", timeoutSeconds: 0 }],
  });
  await expect(refusal).rejects.toThrow(/baseUrl.*timeoutSeconds/s);
  // The refused save carried the credential, so its error must not quote the input.
  await expect(refusal).rejects.not.toThrow("sk-secret");
  expect(readFileSync(file, "utf8")).toBe(before);
});
