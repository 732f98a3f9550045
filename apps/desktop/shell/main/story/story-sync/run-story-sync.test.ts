/*
 * Runs the storySync:run channel in an in-memory application whose model calls go to a local
 * scripted server. Each test gets its own folder, server and application, with one key and one
 * model saved through the regular settings channel. The tests cover a reply that is filtered by
 * field version, and failures at each stage, which must come back as a fallback answer and not as
 * an error.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { FieldPatchEntry, StorySyncRequest } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";

let home: string;
let application: ApplicationInMemory;
let provider: ModelServer;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "story-sync-"));
  provider = await startModelServer();
  application = await startApplicationInMemory(home);
  const model = { id: "writer", alias: "笔", capability: "text", enabled: true } as const;
  const key = { id: "house", name: "主力", protocol: "openai-compatible", apiKey: "sk-house" } as const;
  await application.ask("config:save-model", { keys: [{ ...key, baseUrl: provider.address, models: [model] }] });
});
afterEach(async () => {
  // The application stops before the server and the folder that it uses go away.
  application.quit();
  await provider.close();
  rmSync(home, { recursive: true });
});

const run = (request: Partial<StorySyncRequest> = {}) =>
  application.ask("storySync:run", {
    ref: { keyId: "house", modelId: "writer" },
    runId: "run-1",
    chapterId: "c1",
    candidate: { content: "他把断剑系回腰间。" },
    ...request,
  });

const lamp: FieldPatchEntry = {
  field: "asset_cards",
  action: "merge",
  data: { id: "lamp", type: "prop", name: "引魂灯" },
  fieldVersion: 3,
  generatedBy: "story-sync-agent",
};

it("answers what the model proposes for fields that have not changed since", async () => {
  // Extracted at version 1 while the request below says 2, so this proposal must be missing from
  // the answer.
  const outdated = { ...lamp, field: "world_setting", fieldVersion: 1 };
  provider.script(JSON.stringify({ summary: "新道具", patches: [lamp, outdated] }));
  // The "3" is a string on purpose: it is no finite number, so it is dropped and holds the lamp
  // back no more than an unknown version would. The cast lets it past the types.
  const versions = { asset_cards: "3", world_setting: 2 } as Record<string, unknown>;
  const context = { novelTitle: "长夜", chapterNumber: 12 };
  expect(await run({ context, fieldVersions: versions })).toEqual({
    patches: [lamp],
    summary: "新道具",
    fallbackToRules: false,
  });
  // The server is new for each test, so the first request is the one made by this run.
  const { body, prompt } = provider.requests[0]!;
  expect(body).toMatchObject({ model: "writer", temperature: 0.2 });
  expect(prompt).toContain('"novelTitle": "长夜"');
});

it("sends the page back to its own rules whatever fails", async () => {
  const fallBack = (summary: string) => ({
    patches: [],
    summary: expect.stringContaining(summary),
    fallbackToRules: true,
  });
  // Fails while the model is being resolved, before any call, so it uses up none of the scripted
  // replies.
  expect(await run({ ref: { keyId: "gone", modelId: "writer" } })).toEqual(
    fallBack("story-sync resolve failed: Model ref points to unknown key 'gone'"),
  );
  // One reply for each of the three runs that follow, in order: an HTTP error, prose without JSON,
  // and JSON for the run with an empty run id.
  provider.script({ status: 400, message: "no" }, "这一章没有变化。", JSON.stringify({ patches: [] }));
  expect(await run()).toEqual(fallBack("story-sync LLM call failed (ProtocolHttpError); falling back to rules"));
  expect(await run()).toEqual(fallBack("story-sync parse failed: no JSON block in LLM response"));
  expect(await run({ runId: "" })).toEqual(fallBack("story-sync parse failed: schema validation failed"));
});
