/*
 * Runs whole bridged turns through the lane, with a scripted agent process, a freshly built tool
 * server and a real registry, core and consent store. The setup joins these in one temporary
 * folder and grants consent. A test then scripts the agent with `behave`, speaks through `say`,
 * and checks three traces: the conversation array that the turn appends to, the shared `heard`
 * list, and what the agent process saw. Teardown has to stop the pool and the sessions before the
 * folder goes.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BridgeTurnOptions, createCommandLineLane, type ToolDefinition } from "@tessary/desktop-agent";
import type { ResolvedModel, SessionMessage } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { buildToolServer } from "../../../../../../../scripts/build/tool-server.mjs";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../../tests/support/command-line-agent/install-agent";
import { createAgyBridgeConsentStore } from "../consent/bridge-consent";
import { type AgyBridgeCore, createAgyBridgeCore } from "./bridge-core";
import type { BridgeCallOutcome, BridgeSession } from "./bridge-session";
import { createBridgedTurns } from "./production-turn";
import { type AgyBridgeRegistry, createAgyBridgeRegistry } from "./registry";

const modelRef = { keyId: "k", modelId: "writer-large" };
const tools = ["present_result", "search", "list_files"].map(
  (id): ToolDefinition => ({
    id,
    class: "read",
    description: id,
    parameters: z.object({}),
    // Calls are meant to go over the pipe to the registry's `executeCall`. If the lane ran a tool
    // from this list itself, this rejection would show it.
    execute: () => Promise.reject(new Error("runs on the bridge")),
  }),
);
const log = { info: vi.fn(), warn: vi.fn() };

let folder: string;
let agent: CommandLineAgentInTest;
let registry: AgyBridgeRegistry;
let core: AgyBridgeCore;
let executeCall: (session: BridgeSession, toolId: string) => Promise<BridgeCallOutcome>;
let consentStore: ReturnType<typeof createAgyBridgeConsentStore>;
let lane: ReturnType<typeof createCommandLineLane>;
/**
 * Deltas and notices go into the same list, so a test can check their order against each other. It
 * is emptied before each test, not replaced.
 */
const heard: string[] = [];

beforeEach(async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  heard.length = 0;
  folder = mkdtempSync(join(tmpdir(), "bridged-turn-"));
  agent = installCommandLineAgent(join(folder, "bin", "agy"));
  mkdirSync(join(folder, ".gemini", "antigravity-cli"), { recursive: true });
  const application = join(folder, "application");
  await buildToolServer(join(application, "agy-bridge"));
  // Node reads a `.js` file as an ES module only if the nearest package.json says so, and the
  // built server lies one folder below this one.
  writeFileSync(join(application, "package.json"), '{"type":"module"}');
  executeCall = async (_session, toolId) => ({ ok: true, output: `${toolId} 的结果` });
  // The arrow reads `executeCall` at each call. Passing the variable itself would fix the first
  // function, and a test that assigns another one later would have no effect.
  registry = createAgyBridgeRegistry({ log, executeCall: (session, toolId) => executeCall(session, toolId) });
  core = createAgyBridgeCore({
    registry,
    log,
    realHome: folder,
    mcpServerPath: join(application, "agy-bridge", "mcpServer.js"),
  });
  consentStore = createAgyBridgeConsentStore({ filePath: join(folder, "consent.json") });
  consentStore.set("allowed");
  const turns = createBridgedTurns({
    core,
    registry,
    consentStore,
    resolveModel: () => ({ protocol: "antigravity-cli", cliExecutable: agent.executable }) as ResolvedModel,
    // The turn only stores this function on the session. It throws only if something really asks
    // for the runtime.
    agentRuntime: () => {
      throw new Error("no runtime here");
    },
    channels: { push: () => undefined },
    realHome: folder,
    log,
  });
  lane = createCommandLineLane(turns);
});
afterEach(async () => {
  core.pool.dispose();
  registry.disposeAll();
  // The session's home folder goes some time after `dispose` has returned. Each test uses session
  // `s` again, so the next one must not start while the old folder is still there.
  await vi.waitFor(() => expect(existsSync(core.homeDirFor("s"))).toBe(false), 20_000);
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

const author = (content: string): SessionMessage => ({ id: content, role: "user", content, createdAt: 0 });

/**
 * Each call speaks in session `s`, so two calls in one test are two turns of one dialogue. New
 * messages are pushed into the very array that was passed in. Pass a copy to keep the original as
 * it was.
 */
async function say(messages: SessionMessage[], options: Partial<BridgeTurnOptions> = {}): Promise<SessionMessage[]> {
  return lane.runBridgeExecutor({
    sessionId: "s",
    projectPath: "/novel",
    messages,
    systemPrompt: "你是主笔。",
    tools,
    modelRef,
    sessionKey: "dialogue:s",
    permissionMode: "auto",
    abort: new AbortController().signal,
    onMessage: (message) => void messages.push(message),
    // A tool delta is noted by the name of the tool and a text delta by its text, which gives
    // entries such as `tool:search` and `text:好。`.
    emitDelta: ({ channel, delta, toolName }) => void heard.push(`${channel}:${toolName ?? delta}`),
    onNotice: ({ notice }) => void heard.push(notice),
    ...options,
  });
}

it("keeps tool calls and answer, and tells the same process only what is new", async () => {
  const conversation = [author("第一句")];
  agent.behave({ replies: [[{ call: "search" }, { text: "找到了。" }], [{ text: "好。" }]] });
  await say(conversation, { pinnedContent: "主角：沈砚" });
  // The author's own line is skipped. What the turn added is the call, its result and then the
  // answer, each as a message of its own.
  expect(conversation.slice(1)).toMatchObject([
    { role: "assistant", toolCalls: [{ name: "search" }] },
    { role: "tool", toolResults: [{ toolName: "search", output: "search 的结果" }] },
    { role: "assistant", content: "找到了。" },
  ]);
  expect(heard).toEqual(["tool:search", "text:找到了。"]);

  conversation.push(author("第二句"));
  await say(conversation, { pinnedContent: "主角：沈砚" });
  const [first, second] = agent.turns();
  expect(first?.content).toContain("主角：沈砚");
  // The same pid shows that the process was kept between the turns. It still remembers the first
  // line, so sending that again would repeat it.
  expect(second?.pid).toBe(first?.pid);
  expect(second?.content).toContain("第二句");
  expect(second?.content).not.toContain("第一句");
});

it("corrects an agent that takes a tool of its own, and reminds it once to present its result", async () => {
  const conversation = [author("想一想")];
  // Each inner list answers one prompt. The first three belong to the first `say`: the agent's own
  // tool is denied, the correction brings the text, and the reminder brings `present_result`. The
  // fourth answers the second `say`.
  agent.behave({
    replies: [
      [{ ownTool: "run_command", error: { message: "permission check failed for command(ls)" } }],
      [{ text: "想好了。" }],
      [{ call: "present_result", arguments: { awaiting_intent_confirmation: true } }],
      [{ text: "继续。" }, { call: "present_result" }],
    ],
  });
  await say(conversation, { behaviorMode: "plan" });
  // The exchange after the reminder leaves no later message behind, so the answer stays last in
  // the conversation.
  expect(conversation.at(-1)).toMatchObject({ content: "想好了。" });
  expect(heard).toEqual([
    "builtin-tool-started",
    "builtin-tool-denied",
    "text:想好了。",
    "sendback",
    "tool:present_result",
  ]);
  conversation.push(author("继续"));
  await say(conversation, { behaviorMode: "plan" });
  expect(new Set(agent.turns().map(({ pid }) => pid)).size, "the extra lines leave the process usable").toBe(1);
});

it("succeeds without a word after work was done, and fails without any", async () => {
  // The first reply calls a tool and says nothing, the second does neither. Only the second counts
  // as an empty turn.
  agent.behave({ replies: [[{ call: "search" }], [{}]] });
  const conversation = [author("查")];
  // The call and its result make two messages. No empty answer is added after them.
  expect(await say(conversation)).toHaveLength(2);
  await expect(say([...conversation, author("再查")])).rejects.toThrow("produced no response text");
});

it("stops the tool at work with the turn, keeps what was read, and goes on with a fresh process", async () => {
  const stop = new AbortController();
  let toolSignal: AbortSignal | undefined;
  // The call stops the turn from within and settles only when the session's own signal aborts. The
  // stop therefore has to travel from the turn's signal to the session: `runTurn` revokes the
  // session, and that aborts the signal the tool holds.
  executeCall = (session) => {
    toolSignal = session.abortController.signal;
    stop.abort();
    return new Promise((resolve) => {
      toolSignal?.addEventListener("abort", () => resolve({ ok: false, error: "stopped" }));
    });
  };
  agent.behave({ replies: [[{ text: "我先查" }, { call: "search" }]] });
  const conversation = [author("查")];
  await expect(say(conversation, { abort: stop.signal })).rejects.toMatchObject({ name: "AbortError" });
  expect(toolSignal?.aborted).toBe(true);
  // Text that arrived before the stop is kept, marked as partial, so the author does not lose what
  // was already on the screen.
  expect(conversation.at(-1)).toMatchObject({ kind: "aborted_partial", content: "我先查" });

  executeCall = async () => ({ ok: true, output: "有" });
  // The script is set anew for the process that the next turn starts.
  agent.behave({ replies: [[{ call: "search" }, { text: "查到了。" }]] });
  conversation.push(author("再查"));
  await say(conversation);
  expect(conversation.at(-2)).toMatchObject({ toolResults: [{ output: "有" }] });
});

it("keeps a half answer of a process that died, and says why it died", async () => {
  agent.behave({ replies: [[{ text: "说到一半" }, { stderr: "panic: out of memory\n" }, { exit: 2 }]] });
  const conversation = [author("写")];
  // The last words on stderr become the cause, without their line break, while the error itself
  // carries status 502.
  await expect(say(conversation)).rejects.toMatchObject({ status: 502, cause: { message: "panic: out of memory" } });
  expect(conversation.at(-1)).toMatchObject({ kind: "aborted_partial", content: "说到一半" });
});

it("asks for consent before a turn, and again when it begins", async () => {
  const decide = () => lane.resolveAgyBridgeDialogueLane({ tools, permissionMode: "auto", modelRef });
  expect(decide()).toEqual({ kind: "bridge" });
  consentStore.clear();
  expect(decide()).toMatchObject({ error: { message: "agy_bridge_consent|state=missing-consent" } });
  // `say` goes straight to the turn without asking `decide`, so this refusal comes from the second
  // check, inside `runTurn`.
  await expect(say([author("写")])).rejects.toThrow("agy_bridge_consent|state=missing-consent");
  const settings = join(folder, ".gemini", "antigravity-cli", "settings.json");
  // Consent is still missing here, yet the state becomes `conflict`: a deny rule on a bridge tool
  // is reported first. The slash of the rule appears as `%2F` in the message.
  writeFileSync(settings, JSON.stringify({ permissions: { deny: ["mcp(novel-writing/search)"] } }));
  expect(decide()).toMatchObject({
    error: { message: "agy_bridge_consent|state=conflict|rules=mcp(novel-writing%2Fsearch)" },
  });
  consentStore.set("declined");
  // The deny rule is still in the settings file, so a declined consent outranks a conflict and
  // turns the bridge off without an error.
  expect(decide()).toEqual({ kind: "off", reason: "declined" });
  // None of these refusals got as far as starting the agent.
  expect(agent.starts()).toEqual([]);
});
