/*
 * Runs the whole application in memory against a local model server and checks which credentials
 * leave it when the system's credential store is slow or closed. The setup saves one key through
 * the settings channel; each test then restarts on the same home folder with another store state,
 * asks over the channels and reads the headers that the server received. The server outlives the
 * restart, so its request list covers the whole test.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MemoryPlatformOptions } from "@tessary/desktop-host";
import type { ModelConfigSave } from "@tessary/shared-contracts";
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
  home = mkdtempSync(join(tmpdir(), "stored-credentials-"));
  provider = await startModelServer();
  application = await startApplicationInMemory(home);
  await application.ask("config:save-model", { keys: [keyOf("house", "主力", "sk-house")] });
});
afterEach(async () => {
  application.quit();
  await provider.close();
  rmSync(home, { recursive: true });
});

/**
 * Reads `provider.address` when called, so it works only once the setup has started the server.
 */
const keyOf = (id: string, name: string, apiKey: string): ModelConfigSave["keys"][number] => ({
  id,
  name,
  protocol: "openai-compatible",
  baseUrl: provider.address,
  apiKey,
  models: ["writer", "bge-m3"].map((model) => ({ id: model, alias: model, capability: "text", enabled: true })),
});
const writerOf = (keyId: string) => ({ keyId, modelId: "writer" });
const request = { model: "writer", messages: [{ role: "user" as const, content: "写一句开头。" }] };
const sentCredentials = () => provider.requests.map(({ headers }) => headers.authorization);

/** The next run of the application, on a system whose credential store opens, stays locked or takes its time. */
async function restart(credentialsAvailable: MemoryPlatformOptions["credentialsAvailable"]) {
  // Both runs use the same home folder, so the old one quits first. Reassigning `application` lets
  // the teardown quit the run that is still alive.
  application.quit();
  application = await startApplicationInMemory(home, { credentialsAvailable });
  return application.ask;
}

it("makes a call wait until the system's store has opened", async () => {
  let unlock = (_opens: boolean): void => undefined;
  const ask = await restart(
    new Promise<boolean>((resolve) => {
      // A promise runs its executor at once, so `unlock` is the real resolver before the restart
      // begins.
      unlock = resolve;
    }),
  );
  provider.script("雨停了。");
  // Not awaited yet: the call has to be under way while the store is undecided, and waiting for it
  // here would never reach `unlock(true)`.
  const answer = ask("model:generate-text", { ref: writerOf("house"), request });
  unlock(true);
  expect((await answer).text).toBe("雨停了。");
  expect(sentCredentials()).toEqual(["Bearer sk-house"]);
});

it("sends nothing with a key that cannot be opened, and says what to do", async () => {
  const ask = await restart(false);
  const ref = writerOf("house");
  await expect(ask("model:generate-text", { ref, request })).rejects.toThrow(/密钥“主力”.*系统钥匙串没有解锁/);
  await expect(ask("model:rerank", { ref, request: { query: "雨", documents: ["雪"] } })).rejects.toThrow("主力");
  // Unlike the two calls above, this one resolves: it reports a fallback to rules and carries the
  // reason in its summary.
  expect(await ask("storySync:run", { ref, runId: "r", chapterId: "c", candidate: { content: "雨。" } })).toMatchObject(
    {
      fallbackToRules: true,
      summary: expect.stringContaining("主力"),
    },
  );
  const localFingerprint = join(home, "Documents", "Tessary", "长夜");
  const { projectId } = await ask("project:ensure-registration", { name: "长夜", type: "novel", localFingerprint });
  const picture = { assetType: "image", relativePath: "assets/images/hero.png", summary: "黑衣" } as const;
  await ask("asset:upsert", { ...picture, assetId: "a1", projectId, assetName: "沈砚" });
  expect(JSON.stringify(application.entries)).toContain("主力");
  // Has to come before the next scripted answer, since it shows that none of the calls so far
  // reached the server.
  expect(provider.requests).toEqual([]);

  // A key entered now serves until the end of this run.
  await ask("config:save-model", { keys: [keyOf("house", "主力", ""), keyOf("spare", "备用", "sk-spare")] });
  // The empty `apiKey` for "house" keeps its stored text, which still cannot be opened, so only
  // the spare key can use this answer.
  provider.script("雨停了。");
  const answer = await ask("model:generate-text", { ref, request, fallbacks: [{ ref: writerOf("spare") }] });
  expect(answer).toMatchObject({
    modelRef: writerOf("spare"),
    fallbackTrace: [{ ...ref, reason: expect.stringMatching(/^config: 密钥“主力”/) }],
  });
  // One header for two models tried: "house" failed before anything was sent, and the spare
  // credential came from memory because it could not be encrypted.
  expect(sentCredentials()).toEqual(["Bearer sk-spare"]);
});
