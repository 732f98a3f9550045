/*
 * Checks which tool calls from the bridge may run, and where. The tests call `execute` directly
 * with a session from a real registry, then change the permission mode, the active skill or the
 * abort signal on that session. Proxy tools should end up in the dispatcher, which notes each
 * request in `ran`, so an empty `ran` proves that a call was refused before it had any effect.
 */
import { AUTO_APPLY_SELF_REVIEW_MESSAGE, toolRegistry } from "@tessary/desktop-agent";
import { beforeEach, expect, it } from "vitest";
import { z } from "zod";
import type { ToolExecuteRequest } from "../../tool-handlers/tool-dispatcher";
import type { BridgeSession } from "./bridge-session";
import { createAgyBridgeRegistry } from "./registry";
import { createBridgeToolCalls } from "./run-tool-call";

const log = { info: () => undefined, warn: () => undefined };
/**
 * Only requests that reached the dispatcher, in order, and emptied before each test.
 */
let ran: ToolExecuteRequest[];
const execute = createBridgeToolCalls({
  log,
  toolDispatcher: {
    async handleToolExecute(request) {
      ran.push(request);
      // `search` fails here, which gives the tests a tool that passes the checks and then breaks.
      if (request.toolId === "search") throw new Error("坏表达式");
      return { title: "", output: "done" };
    },
  },
});

const FORWARDED = { outline_update: "diff", chapter_write: "write", search: "read" } as const;
// One tool for each class, marked as a proxy. Their own `execute` rejects, so an answer of `done`
// can only have come from the dispatcher.
for (const [id, toolClass] of Object.entries(FORWARDED)) {
  const execute = () => Promise.reject(new Error("runs in the main process"));
  const declared = { id, class: toolClass, description: "", parameters: z.object({}), execute };
  toolRegistry.register({ ...declared, __brimelRemoteProxyTool: true });
}

beforeEach(() => {
  ran = [];
});

async function openSession(permissionMode: BridgeSession["permissionMode"]): Promise<BridgeSession> {
  const registry = createAgyBridgeRegistry({ executeCall: execute, log });
  // Only these names may be called in the session. `local_test_tool` is on the list already,
  // though the last test is the one that registers it.
  const face = [...Object.keys(FORWARDED), "local_test_tool"].map((name) => ({
    name,
    description: "",
    inputSchema: {},
  }));
  await registry.openSession({ sessionId: "s", projectDir: "/novel", permissionMode, face });
  const session = registry.getSession("s");
  if (!session) throw new Error("not open");
  // The tests need the record and not the pipe. Closing the server leaves the session and its
  // signal usable.
  session.pipeServer.close();
  return session;
}

it("holds each call to the face, the permission mode and the active skill", async () => {
  const session = await openSession("suggest");
  // The name is not in the face, so this check refuses it before the permission mode matters. The
  // next call is in the face, but its class `write` is refused under `suggest`.
  expect(await execute(session, "git_push", {})).toMatchObject({ ok: false, gate: "face" });
  expect(await execute(session, "chapter_write", {})).toMatchObject({ ok: false, gate: "policy" });
  expect(ran).toEqual([]);

  await execute(session, "outline_update", { autoApply: true });
  // The argument is overwritten, not refused: a `diff` tool still runs under `suggest`, but only
  // as a proposal.
  expect(ran[0], "a proposal, whatever the agent asked for").toMatchObject({ params: { autoApply: false } });

  // The skill narrows what the mode would allow: the same tool that just ran is now refused.
  session.activeSkillPermission = "readonly";
  expect(await execute(session, "outline_update", {})).toMatchObject({ ok: false, gate: "policy" });
  session.activeSkillAllowedTools = ["outline_update"];
  // `search` only reads, yet it is refused because the skill's list does not name it.
  expect(await execute(session, "search", {})).toMatchObject({ ok: false, gate: "policy" });
  expect(ran).toHaveLength(1);
});

it("has a change that is to hold at once looked over first", async () => {
  const session = await openSession("auto");
  const output = AUTO_APPLY_SELF_REVIEW_MESSAGE;
  const given = { autoApply: true };
  // The first attempt succeeds in form, but its output is a request to look the change over, and
  // nothing runs. The agent has to repeat the call with `selfReviewConfirmed`.
  expect(await execute(session, "outline_update", given)).toMatchObject({ ok: true, output, gate: "self-review" });
  expect(ran).toEqual([]);
  await execute(session, "outline_update", { ...given, selfReviewConfirmed: true });
  expect(ran).toMatchObject([{ params: { autoApply: true }, projectDir: "/novel", sessionId: "s" }]);
  // A skill that only proposes keeps that limit here too.
  session.activeSkillPermission = "suggest";
  // No confirmation is given and the call still runs, since a proposal changes nothing at once and
  // needs no look beforehand.
  await execute(session, "outline_update", given);
  expect(ran[1]).toMatchObject({ params: { autoApply: false } });
});

it("answers with the reason when a tool fails, and runs none after a stop", async () => {
  const session = await openSession("auto");
  // Arguments that are no object reach the tool as an empty one. The error's message becomes the
  // answer, and the call does not reject.
  expect(await execute(session, "search", ["no", "object"])).toEqual({ ok: false, error: "坏表达式" });
  expect(ran[0]?.params).toEqual({});
  // The check comes before the dispatcher, so `ran` still holds just the earlier call.
  session.abortController.abort();
  expect(await execute(session, "search", {})).toMatchObject({ ok: false, error: expect.stringContaining("中止") });
  expect(ran).toHaveLength(1);
});

it("runs a tool of the agent runtime itself, and follows the skill that it activates", async () => {
  const contexts: unknown[] = [];
  // Registered without the proxy mark, so the tool's own `execute` runs and the dispatcher is not
  // asked.
  toolRegistry.register({
    id: "local_test_tool",
    class: "read",
    description: "",
    parameters: z.object({}),
    async execute(_, context) {
      contexts.push(context);
      return { title: "", output: "local", metadata: { activeSkill: { allowedTools: ["search"] } } };
    },
  });
  const session = await openSession("auto");
  // A runtime that cannot be had does not fail the call: the tool runs with `skillExecutor`
  // undefined.
  session.agentRuntime = () => {
    throw new Error("not started");
  };
  expect(await execute(session, "local_test_tool", {})).toMatchObject({ ok: true, output: "local" });
  expect(contexts).toMatchObject([{ sessionId: "s", projectPath: "/novel", spawnDepth: 0, skillExecutor: undefined }]);
  // The tool's metadata made a skill active that allows only `search`. It binds the session from
  // the next call on, so `outline_update` is refused even under `auto`.
  expect(await execute(session, "outline_update", {})).toMatchObject({ ok: false, gate: "policy" });
});
