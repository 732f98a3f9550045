/*
 * Runs whole turns of the dialogue through a real workflow runtime in which only the model is
 * scripted. Each test queues functions in `replies`, speaks through `say`, and compares the events
 * that the window heard with the session, the run state and the recorded model calls. Sessions are
 * real files in a temporary project, so a test that releases the cached sessions and loads one
 * again sees what reached the disk. The model resolver, the context policy and the tool registry
 * belong to their modules and not to a runtime, which is why they are set up or put back around
 * each test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FallbackChainExhaustedError, ProtocolHttpError } from "@tessary/model-protocols";
import type { AgentSession, RuntimeEventPayload } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { createDefaultContextState } from "../context/context-state";
import type { BridgeTurnOptions, CommandLineLane } from "../contracts/command-line-lane";
import type { GenerateCall, GenerateReply } from "../contracts/model-call";
import { setContextPolicyProvider } from "../model-calls/context-policy";
import { setTaskSlotResolver } from "../model-calls/task-slots";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { RunStateStore } from "../runs/run-state-store";
import { addMessage, createSession, loadSession, releaseProjectSessions } from "../sessions/session-store";
import { toolRegistry } from "../tools/tool-registry";
import { createWorkflowRuntime } from "./workflow-runtime";

let projectPath: string;
let session: AgentSession;
/**
 * Shared by every runtime that a test creates, so a run left open by one turn would also block a
 * turn on a later runtime.
 */
let runState: RunStateStore;
/** What the model answers, call by call. */
let replies: ((call: GenerateCall) => Partial<GenerateReply> | Promise<Partial<GenerateReply>>)[];
let calls: GenerateCall[];

beforeEach(() => {
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(logger, level).mockReturnValue(undefined);
  projectPath = mkdtempSync(join(tmpdir(), "leader-turn-"));
  // Node takes the home folder from HOME on POSIX systems and from USERPROFILE on Windows. Both
  // point into the temporary project, so that skills or settings of the person running the tests
  // do not get into a turn.
  vi.stubEnv("HOME", projectPath);
  vi.stubEnv("USERPROFILE", projectPath);
  session = createSession({ agentName: "writer", projectPath });
  runState = new RunStateStore();
  replies = [];
  calls = [];
  const parameters = z.object({});
  toolRegistry.register({
    id: "look_up",
    class: "read",
    description: "",
    parameters,
    execute: async () => ({ title: "", output: "宋闻" }),
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // Restoring mocks does not touch these two: they are plain module state, and a model or policy
  // set by one test would otherwise reach the next.
  setTaskSlotResolver(() => undefined);
  setContextPolicyProvider(() => undefined);
  releaseProjectSessions(projectPath);
  rmSync(projectPath, { recursive: true });
});

function createRuntime(commandLineLane?: CommandLineLane) {
  return createWorkflowRuntime({
    runState,
    commandLineLane,
    async generate(call) {
      calls.push(call);
      // Each call takes one function off the queue. Once the queue is empty the model says "好。",
      // so a test scripts only the calls that it cares about.
      const reply = await (replies.shift() ?? (() => ({ content: "好。" })))(call);
      // The scripted reply is spread last and wins over the defaults. `looksUp` gives only tool
      // calls, for example, so its content stays empty and its finish reason stays "stop".
      return { content: "", finishReason: "stop", ...reply };
    },
  });
}

/** One message of the author, with everything that the window hears of the turn. */
async function say(content: string, { runtime = createRuntime(), abortSignal = new AbortController().signal } = {}) {
  const events: RuntimeEventPayload[] = [];
  const sendEvent = (event: RuntimeEventPayload) => void events.push(event);
  // A rejected turn becomes its message and a successful one undefined, so one result can be
  // checked for both the failure and the events that came before it.
  const failure = await runtime.streamMessage({ sessionId: session.id, content, abortSignal, sendEvent }).then(
    () => undefined,
    (error: Error) => error.message,
  );
  return { events, failure, types: events.map(({ type }) => type), end: events.at(-1) };
}

/**
 * A reply that asks for a tool makes the loop run the tool and call the model again, so it stands
 * for a turn of more than one step.
 */
const looksUp = () => ({ toolCalls: [{ id: "call", name: "look_up", arguments: "{}" }] });

it("tells the window of a turn step by step, and stores what it tells", async () => {
  const folder = join(projectPath, ".brimel", "skills", "cast");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "SKILL.md"), "---\nname: cast\nallowed_tools: [look_up]\n---\n先列人物。");
  replies = [
    looksUp,
    ({ onDelta }) => {
      onDelta?.({ type: "text", delta: "有宋闻。" });
      return { content: "有宋闻。" };
    },
  ];
  const { events, types } = await say(" /skill cast 第三章\n都有谁？ ");
  const step = ["context-usage", "assistant"];
  // The first assistant and tool events are the skill, recorded before any model call. Then come
  // the first step with its look-up and the tool's result, and the second step, whose delta
  // precedes the stored answer.
  expect(types).toEqual(["assistant", "tool", ...step, "tool", "context-usage", "delta", "assistant", "done"]);
  expect(events[0]?.data).toMatchObject({
    toolCalls: [{ name: "skill", arguments: '{"name":"cast","input":"第三章\\n都有谁？"}' }],
  });
  expect(events.at(-1)).toEqual({ type: "done", data: { status: "completed" } });
  // The skill's `allowed_tools` narrows what the model is offered, already in the first call of
  // the turn that invoked it.
  expect(calls[0]?.tools.map(({ id }) => id)).toEqual(["look_up"]);

  // Without the release, the load could be answered from memory and would prove nothing about the
  // file.
  releaseProjectSessions(projectPath);
  const stored = loadSession(session.id, projectPath);
  expect(stored?.status).toBe("completed");
  expect(stored?.messages.map(({ role, kind }) => kind ?? role)).toEqual([
    ...["user", "assistant", "tool", "session_state_note"],
    ...["assistant", "tool", "assistant"],
  ]);
  // Each answer told to the window must carry the id of a stored message, in the same order. The
  // state note is stored but not told; it falls out of the comparison together with the author's
  // message because it has the user role too.
  const told = events.filter(({ type }) => type === "assistant" || type === "tool").map(({ data }) => data);
  const answers = stored?.messages.filter(({ role }) => role !== "user");
  expect(told.map((data) => "id" in data && data.id)).toEqual(answers?.map(({ id }) => id));
});

it("keeps to the model that it began with, for its answers and for the summaries of its history", async () => {
  const fallbacks = [{ keyId: "k2", modelId: "m2" }];
  setTaskSlotResolver(() => ({ keyId: "k", modelId: "m", thinking: "high", fallbacks, contextWindowTokens: 40_000 }));
  // Twelve messages of 2,000 characters make 24,000 characters of history, enough for this window
  // of 40,000 tokens to have the turn begin with a summary.
  for (let index = 0; index < 12; index++) {
    addMessage(session.id, { id: `m${index}`, role: "user", content: "雾".repeat(2_000), createdAt: 0 });
  }
  const notice = { from: { keyId: "k", modelId: "m" }, to: { keyId: "k2", modelId: "m2" }, reason: "429", attempt: 1 };
  replies = [
    () => {
      // The assignment changes while the summary is being written. The answer that follows must
      // still go to the model "m", because the turn took its settings at the start.
      setTaskSlotResolver(() => ({ keyId: "other", modelId: "other" }));
      return { content: "前情：雾。" };
    },
    ({ onFallback }) => {
      onFallback?.(notice);
      return { content: "好。" };
    },
  ];
  const { events, types } = await say("接着写");
  expect(types).toEqual(["compaction", "context-usage", "model-fallback", "assistant", "done"]);
  expect(events[2]?.data).toEqual(notice);

  // Both calls must match this, the summary as well as the answer. They differ only in the task
  // type and in the cache, which a summary does not ask for.
  const shared = {
    modelRef: notice.from,
    thinking: { level: "high" },
    fallbacks: [{ ref: notice.to }],
    sessionKey: `dialogue:${session.id}`,
  };
  expect(calls).toMatchObject([
    { ...shared, taskType: "context-summary", cacheControl: undefined },
    { ...shared, taskType: "dialogue", cacheControl: true },
  ]);
  releaseProjectSessions(projectPath);
  expect(loadSession(session.id, projectPath)?.contextState?.compactedSummary).toContain("前情：雾。");
  // The queue is empty by now, so this turn gets the default answer. The saved summary already
  // covers the long history.
  expect((await say("再写一段")).types, "summarises nothing twice").not.toContain("compaction");
});

it("summarises a conversation before it outgrows the model that the gateway chose", async () => {
  // No model is assigned here; the second function supplies the size of the window in that case.
  // Without that size the loop would have no limit to measure the history against.
  setTaskSlotResolver(
    () => undefined,
    () => 40_000,
  );
  for (let index = 0; index < 12; index++) {
    addMessage(session.id, { id: `m${index}`, role: "user", content: "雾".repeat(2_000), createdAt: 0 });
  }
  replies = [() => ({ content: "前情：雾。" }), () => ({ content: "好。" })];
  expect((await say("接着写")).types).toContain("compaction");
});

it("ends every turn that fails, says why, and answers the next message", async () => {
  // One runtime serves all these turns, so each new message also proves that the failure before it
  // closed its run.
  const runtime = createRuntime();
  const failed = { type: "error", data: { message: "no answer" } };
  replies = [() => Promise.reject(new Error("no answer"))];
  expect(await say("在吗", { runtime })).toMatchObject({ failure: "no answer", end: failed });
  expect(session).toMatchObject({ status: "error", error: "no answer" });

  // The kind of an exhausted chain comes from the reason of its last attempt, here "quota", while
  // a bare 503 is classed as a server failure. The plain error above has no known kind and gets no
  // prefix.
  const attempt = { keyId: "k1", modelId: "m1", reason: "quota: HTTP 429: slow down" };
  for (const [failure, message] of [
    [new ProtocolHttpError("[k1/m1] busy", 503), /^agent.fallbackKindServer: \[k1\/m1\] busy$/],
    [new FallbackChainExhaustedError([attempt]), /^agent.fallbackKindQuota: Fallback.*slow down$/],
  ] as const) {
    replies = [() => Promise.reject(failure)];
    const { end } = await say("在吗", { runtime });
    expect(end).toEqual({ type: "error", data: { message: expect.stringMatching(message) } });
  }

  const noSkill = { type: "error", data: { message: 'skill "none" not found' } };
  // The only event is the error: the turn fails before a skill message is recorded or the model is
  // called.
  expect(await say("@skill none", { runtime })).toMatchObject({ types: ["error"], end: noSkill });

  const aborted = { type: "done", data: { status: "aborted" } };
  const stop = new AbortController();
  // The model returns a full answer although the stop came after its first delta. What is kept is
  // the text that had been streamed, not the text that was returned.
  replies = [
    ({ onDelta }) => {
      onDelta?.({ type: "text", delta: "写到一半" });
      stop.abort();
      return { content: "写到一半就写完了" };
    },
  ];
  expect((await say("写吧", { runtime, abortSignal: stop.signal })).end).toEqual(aborted);
  expect(session.messages.at(-1)).toMatchObject({ kind: "aborted_partial", content: "写到一半" });
  // Some components raise an abort of their own.
  replies = [() => Promise.reject(createAbortError())];
  // The turn's own signal never fires here. The kind of the error alone makes the turn count as
  // aborted.
  expect((await say("写吧", { runtime })).end).toEqual(aborted);
  expect(session.status).toBe("aborted");

  expect((await say("还在吗", { runtime })).failure).toBeUndefined();
  expect(session.status).toBe("completed");
});

it("closes the run although neither the answer nor its failure can be stored", async () => {
  const sessions = join(projectPath, ".brimel", "sessions");
  replies = [
    () => {
      // With a file in place of the folder, storing the answer fails, and so does storing the
      // error status. The run must still end, since that is held in memory.
      rmSync(sessions, { recursive: true });
      writeFileSync(sessions, "a file where the folder was");
      return { content: "好。" };
    },
  ];
  const { failure, end } = await say("在吗");
  expect(end).toEqual({ type: "error", data: { message: failure } });
  expect(runState.getSnapshot(session.id)).toMatchObject({ status: "error", error: failure });

  rmSync(sessions);
  mkdirSync(sessions);
  // This runtime is new but shares the run state, so the message would be refused if the earlier
  // run were still open.
  expect((await say("还在吗")).failure).toBeUndefined();
});

it("refuses a second message while the first is being answered", async () => {
  const runtime = createRuntime();
  replies = [
    async () => {
      // A copy, because the session's message list grows in place and would otherwise be compared
      // with itself.
      const before = [...session.messages];
      const second = await say("快点", { runtime });
      // The refusal comes before the second message is stored and before anything is sent, so
      // there are no events and the history is unchanged.
      expect(second).toMatchObject({ failure: expect.stringMatching(/^run already active for session/), types: [] });
      expect(session.messages).toEqual(before);
      return { content: "好。" };
    },
  ];
  // An expectation that fails inside the reply only rejects the model call. This check is what
  // turns it into a failed test.
  expect((await say("写吧", { runtime })).failure).toBeUndefined();
});

it("stops working for a conversation that the author deletes", async () => {
  const runtime = createRuntime();
  replies = [
    () => {
      expect(runtime.deleteSession(session.id, projectPath)).toBe(true);
      // Asking for a tool would normally lead to a second model call. The count of one below shows
      // that the loop stopped instead.
      return looksUp();
    },
  ];
  expect((await say("写吧", { runtime })).end).toEqual({ type: "done", data: { status: "aborted" } });
  expect(calls).toHaveLength(1);
  // Nothing that the ending turn still does may write the deleted session back.
  expect(loadSession(session.id, projectPath)).toBeUndefined();
});

it("works on when the window is gone", async () => {
  const sendEvent = () => {
    throw new Error("window closed");
  };
  const turn = { sessionId: session.id, content: "写吧", abortSignal: new AbortController().signal };
  await createRuntime().streamMessage({ ...turn, sendEvent });
  // Every event throws, the final one included, and the turn is nevertheless completed.
  expect(session.status).toBe("completed");
});

it("runs on the command-line agent where the author allowed it, and asks for consent where not", async () => {
  const turns: BridgeTurnOptions[] = [];
  const lane: CommandLineLane = {
    resolveAgyBridgeDialogueLane: () => ({ kind: "bridge" }),
    buildBridgeFaceEntries: (tools) => tools.map(({ id, description }) => ({ name: id, description, inputSchema: {} })),
    async runBridgeExecutor(options) {
      turns.push(options);
      options.onNotice?.({ notice: "sendback" });
      const answer = { id: "a", role: "assistant", content: "好。", createdAt: 0 } as const;
      options.onMessage(answer);
      return [answer];
    },
  };
  const activeSkill = { allowedTools: ["read_file"], permission: "readonly" } as const;
  // The metadata of a skill's tool result is where a later turn finds the skill that is still
  // active.
  const toolResults = [{ toolCallId: "s", toolName: "skill", output: "", metadata: { activeSkill } }];
  session.messages.push({ id: "s", role: "tool", content: "", toolResults, createdAt: 0 });
  session.contextState = { ...createDefaultContextState(), compactedSummary: "前情" };
  expect((await say("写吧", { runtime: createRuntime(lane) })).types).toEqual(["bridge-notice", "assistant", "done"]);
  expect(turns).toMatchObject([
    { taskType: "bridge-dialogue", sessionKey: `dialogue:${session.id}`, compactedSummary: "前情", activeSkill },
  ]);
  // The agent learns of its tools from the entries that the lane builds, so the prompt does not
  // list them.
  expect(turns[0]?.systemPrompt).not.toContain("# Available Tools");

  // A stop that came too late for the agent to notice still counts.
  const stopped = { runtime: createRuntime(lane), abortSignal: AbortSignal.abort() };
  // The fake agent ignores its signal and answers as usual. Only the check after the answer ends
  // this turn as aborted.
  expect((await say("写吧", stopped)).end).toEqual({ type: "done", data: { status: "aborted" } });

  const error = new Error("agy_bridge_consent|state=missing-consent");
  lane.resolveAgyBridgeDialogueLane = () => ({ kind: "rejected", error });
  expect((await say("写吧", { runtime: createRuntime(lane) })).failure).toBe(error.message);

  const { signal: abortSignal } = new AbortController();
  // The lane still rejects at this point, yet the message is answered: without a listener the turn
  // does not consult the lane and goes to the loop.
  const quiet = await createRuntime(lane).sendMessage({ sessionId: session.id, content: "写吧", abortSignal });
  expect(quiet.messages).toMatchObject([{ role: "assistant", content: "好。" }]);
  // The bridge turns made no model call, so the first recorded call belongs to this quiet turn.
  // The expression is undefined only if neither callback was given.
  expect(calls[0]?.onDelta ?? calls[0]?.onFallback).toBeUndefined();
});
