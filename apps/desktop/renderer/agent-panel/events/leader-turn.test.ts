import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../tests/support/model-server";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { installProjectSubscription } from "../../store/project/project-subscription";
import type { AgentMessage } from "../records";
import { initAgentEvents } from "./subscribe";

let home: string;
let folder: string;
let server: ModelServer;
let window: StoreInMemory;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "leader-turn-")));
  folder = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(join(folder, "chapters"), { recursive: true });
  server = await startModelServer();
  window = await startStoreInMemory(home);
  installProjectSubscription(window.store);
  initAgentEvents(window.store);
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  await window.desktop.saveModelConfig({ keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  await state().openProject({ path: folder, name: "长夜", type: "novel" });
});
afterEach(async () => {
  await state().closeProject();
  window.application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();

it("shows a leader's turn while it is written", async () => {
  const write = { name: "write_file", input: { filePath: "chapters/001.md", content: "雨停了。" } };
  const reply = "第一章写好了。".repeat(12);
  server.script({ text: "我来写。", toolCalls: [write] }, { reasoning: "先看大纲。", text: reply, pauseMs: 40 });

  /** Every state of the answer that the page could draw. */
  const drawn: AgentMessage[] = [];
  const stop = window.store.subscribe(({ agentMessages }) => {
    const last = agentMessages.at(-1);
    if (last?.role === "assistant" && last !== drawn.at(-1)) drawn.push(last);
  });
  state().setAgentMode("auto");
  state().addAttachment({ type: "chapter", id: "001", label: "第一章" });
  expect(await state().sendAgentMessage("写第一章。")).toBe(true);
  const sessionId = state().agentSessionId ?? "";
  await expect.poll(() => state().runOutcomeBySession[sessionId]).toBe("ok");
  stop();

  const growing = drawn.filter(({ streaming, content }) => streaming && content && reply.startsWith(content));
  expect(growing.length).toBeGreaterThan(1);
  expect(growing.every(({ id }) => id === growing[0]?.id)).toBe(true);
  expect(growing.at(-1)?.reasoning).toBe("先看大纲。");

  // The stored conversation comes in behind it, and the author's words stay as they were typed.
  await expect.poll(() => state().agentMessages.some(({ kind }) => kind === "session_state_note")).toBe(true);
  const said = state().agentMessages.filter(({ kind }) => !kind);
  expect(said.map(({ role, content }) => [role, content])).toEqual([
    ["user", "写第一章。"],
    ["assistant", "我来写。"],
    ["tool", expect.stringContaining("已写入")],
    ["assistant", reply],
  ]);
  expect(said[0]?.references).toMatchObject([{ id: "001" }]);
  expect(state()).toMatchObject({ activeSessionRunning: false, agentRunStates: { [sessionId]: { phase: "idle" } } });

  expect(readFileSync(join(folder, "chapters/001.md"), "utf8")).toBe("雨停了。");
});

it("keeps what a dying model had said, and tells why it ended", async () => {
  server.answer(() => ({
    text: "灯还亮着。".repeat(40),
    pauseMs: 20,
    breakOff: { afterCharacters: 120, how: { error: "overloaded" } },
  }));
  await state().sendAgentMessage("写第一章。");
  const sessionId = state().agentSessionId ?? "";
  await expect.poll(() => state().runOutcomeBySession[sessionId], { timeout: 20_000 }).toBe("error");
  expect(state()).toMatchObject({ activeSessionRunning: false, agentError: expect.stringMatching(/./) });
  await expect.poll(() => state().agentMessages.at(-1)?.content).toBe("灯还亮着。".repeat(24));
  expect(state().agentMessages.some(({ streaming }) => streaming)).toBe(false);
});
