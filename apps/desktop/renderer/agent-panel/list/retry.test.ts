/*
 * Checks that resending an unanswered message leaves a single copy of it, both in the stored
 * conversation and in the view. The setup joins a temporary home, a scripted model server and a
 * store whose model config points at that server. The first request meets silence and is
 * cancelled; the second gets the scripted answer.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../tests/support/model-server";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";

let home: string;
let server: ModelServer;
let window: StoreInMemory;

// The server must be listening before the config is saved, since its address becomes the key's
// baseUrl. The project folder is made before the project is opened.
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "retry-"));
  server = await startModelServer();
  window = await startStoreInMemory(home);
  const path = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(path, { recursive: true });
  await state().openProject({ path, name: "长夜", type: "novel" });
  const model = { id: "writer-large", alias: "writer", capability: "text" as const, enabled: true };
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible" as const, apiKey: "sk-1", models: [model] };
  await window.desktop.saveModelConfig({ keys: [{ ...key, baseUrl: server.address }] });
});
// The application quits first, while the server and the home folder it was started with still
// exist.
afterEach(async () => {
  window.application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

/**
 * Reads the store anew at each call, so that checks after an action see its result and not an
 * earlier snapshot.
 */
const state = () => window.store.getState();

// After the cancel, the poll waits until the stored status has left "running": sendLastAgain only
// shows a toast and sends nothing when taking the message back is refused for that reason. Chapter
// c2 is attached between the two sends to show that the resend uses the old message's references:
// the stored text names c1 alone, and c2 is still pending at the end.
it("sends a message that nobody has answered once more, with what was attached, and it stands there once", async () => {
  // It belongs to the window's own store.
  vi.stubGlobal("window", { brimelDesktop: window.desktop });
  const { sendLastAgain } = await import("./retry");
  server.script({ connection: "silent" }, "灯在江底。");
  state().addAttachment({ type: "chapter", id: "c1", label: "第一章" });
  await state().sendAgentMessage("灯在哪里？");
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  state().cancelAgent();
  const sessionId = state().agentSessionId ?? "";
  const stored = () => window.desktop.getAgentSession(sessionId, state().currentProject?.path ?? "");
  await expect.poll(async () => (await stored())?.status).not.toBe("running");

  state().addAttachment({ type: "chapter", id: "c2", label: "第二章" });
  await sendLastAgain(window.store);
  await expect.poll(async () => (await stored())?.messages.at(-1)?.content).toBe("灯在江底。");
  const own = (await stored())?.messages.filter(({ role, kind }) => role === "user" && !kind);
  expect(own?.map(({ content }) => content)).toEqual(["[引用章节: 第一章] (chapterId: c1)\n---\n灯在哪里？"]);
  expect(state().agentMessages.filter(({ role }) => role === "user")).toHaveLength(1);
  expect(state().pendingAttachments).toMatchObject([{ id: "c2" }]);
});
