/*
 * Covers the path of a tool call from registry to author: where a tool runs, what a main process
 * handler is given, what mode and skill permit, when a change may hold at once, and when the
 * author is asked. The tools are bare definitions with mock functions, so no real tool runs. The
 * executor is state of the module that outlives a test, which makes the order of steps matter
 * where it is used.
 */
import type { PermissionMode } from "@tessary/shared-contracts";
import { afterEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import type { ToolContext, ToolDefinition } from "../contracts/tool";
import { defineTool, remoteToolProxy } from "./define-tool";
import { createPermissionService } from "./permission-service";
import { setExecuteToolFn } from "./tool-executor";
import { assertToolAllowed, enforceAutoApplyTier, shouldGateAutoApply, type ToolPolicy } from "./tool-policy";
import { ToolRegistry } from "./tool-registry";

const definition = { id: "read_file", class: "read" as const, description: "", parameters: z.object({}) };

it("keeps a tool's place when it is replaced, and knows which run inside the runtime", () => {
  const registry = new ToolRegistry();
  const execute = vi.fn();
  registry.register(defineTool({ ...definition, execute }));
  registry.register(defineTool({ ...definition, id: "skill", execute }));
  const proxy = remoteToolProxy(definition);
  registry.register(proxy);
  // Setting a key that a Map already has keeps its position, so the proxy registered last still
  // stands first.
  expect(registry.ids()).toEqual(["read_file", "skill"]);
  expect(registry.all()[0]).toBe(proxy);
  expect(["read_file", "skill", "other"].map((id) => registry.getLocalToolDefinition(id)?.id)).toEqual([
    undefined,
    "skill",
    undefined,
  ]);
});

describe("a tool of the main process", () => {
  // An executor cannot be unset, so a blank mock replaces the one from the test.
  afterEach(() => setExecuteToolFn(vi.fn()));

  it("gets its parameters as they are, and only what a handler may know", async () => {
    const proxy = remoteToolProxy(definition);
    const context: ToolContext = {
      sessionId: "s",
      projectPath: "/p",
      abort: new AbortController().signal,
      spawnDepth: 2,
    };
    // This has to come before the executor is set. The getter throws, but inside an async
    // function, so the caller sees a rejected promise.
    await expect(proxy.execute({}, context)).rejects.toThrow("executeTool not initialized");
    const reply = { title: "", output: "正文" };
    const execute = vi.fn(async () => reply);
    setExecuteToolFn(execute);
    expect(await proxy.execute("as given", context)).toBe(reply);
    const { abort } = context;
    // The project path arrives under the name projectDir, and spawnDepth does not arrive at all.
    expect(execute.mock.calls).toEqual([["read_file", "as given", { projectDir: "/p", sessionId: "s", abort }]]);
  });
});

/**
 * The cast gets a value past the type checker that could still turn up at run time, such as from
 * stored settings.
 */
const unknownMode = "full" as PermissionMode;
/**
 * Gives "runs" or the refusal without its leading tool name, so that one table can hold both
 * outcomes.
 */
const refusalOf = (tool: Pick<ToolDefinition, "id" | "class">, policy: ToolPolicy) => {
  try {
    assertToolAllowed({ tool, ...policy });
    return "runs";
  } catch (error) {
    return (error as Error).message.replace(`tool "${tool.id}" `, "");
  }
};

// The expected words stand in the order of the classes below: read, diff, ledger, write,
// dangerous. Each is a fragment of the refusal. In the last row the list is tested before the
// mode, so four tools fail on the list; write_tool passes it, but the skill's "auto" cannot lift
// the session above "suggest", and so it fails on the mode.
it.each<[string, ToolPolicy, string[]]>([
  ["readonly", { sessionMode: "readonly" }, ["runs", "readonly", "readonly", "readonly", "readonly"]],
  ["suggest", { sessionMode: "suggest" }, ["runs", "runs", "runs", "auto", "auto"]],
  ["no mode", {}, ["runs", "runs", "runs", "auto", "auto"]],
  ["a mode that nobody knows", { sessionMode: unknownMode }, ["runs", "runs", "runs", "auto", "auto"]],
  ["auto", { sessionMode: "auto" }, ["runs", "runs", "runs", "runs", "runs"]],
  [
    "a skill that only reads",
    { sessionMode: "auto", activeSkillPermission: "readonly" },
    ["runs", "readonly", "readonly", "readonly", "readonly"],
  ],
  [
    "a skill that asks for more than the session has",
    { sessionMode: "suggest", activeSkillPermission: "auto", activeSkillAllowedTools: ["write_tool"] },
    ["active skill", "active skill", "active skill", "auto", "active skill"],
  ],
])("bounds what an agent may do: %s", (_, policy, expected) => {
  const classes = ["read", "diff", "ledger", "write", "dangerous"] as const;
  const refusals = classes.map((each) => refusalOf({ id: `${each}_tool`, class: each }, policy));
  expect(refusals).toEqual(expected.map((part) => expect.stringContaining(part)));
  // Even an empty list leaves the skill tool, and its class "read" runs in the lowest mode.
  expect(refusalOf({ id: "skill", class: "read" }, { ...policy, activeSkillAllowedTools: [] })).toBe("runs");
});

it("lets no change hold at once outside the mode auto, nor unseen inside it", () => {
  const change = { autoApply: true, text: "新" };
  const update = { id: "outline_update", class: "diff" } as const;
  const query = { id: "query_story", class: "read" } as const;
  const sceneUpdate = { id: "scene_graph_update", class: "read" } as const;
  expect(enforceAutoApplyTier(update, change, "suggest")).toEqual({ ...change, autoApply: false });
  // The skill's "suggest" is stricter than the session's "auto" and wins.
  expect(enforceAutoApplyTier(update, change, "auto", "suggest")).toEqual({ ...change, autoApply: false });
  expect(enforceAutoApplyTier(update, change, "auto")).toBe(change);
  expect(enforceAutoApplyTier(query, change)).toBe(change);
  // For this one tool the parameter is removed, not set to false, whatever the mode and although
  // its class is not "diff".
  expect(enforceAutoApplyTier(sceneUpdate, change, "auto")).toEqual({ text: "新" });
  // Neither function takes these for a request: the first three are not plain records, and the
  // text "true" is not the value true.
  for (const odd of [null, [change], "text", { autoApply: "true" }]) {
    expect(enforceAutoApplyTier(update, odd)).toBe(odd);
    expect(shouldGateAutoApply(update, odd)).toBe(false);
  }
  expect(shouldGateAutoApply(update, change)).toBe(true);
  expect(shouldGateAutoApply(update, { ...change, selfReviewConfirmed: true })).toBe(false);
});

it("asks the author one question a session", () => {
  const permissions = createPermissionService();
  const evaluate = (toolName: string) => permissions.evaluate({ sessionId: "s", toolName, input: { a: 1 } });
  expect(evaluate("web_search")).toEqual({ action: "allow", class: "read" });
  expect(evaluate("delete_chapter")).toMatchObject({ action: "deny", class: "dangerous" });
  const first = evaluate("write_file");
  const second = evaluate("query_story");
  // Narrows both decisions for the type checker, since only an "ask" carries a pending question.
  if (first.action !== "ask" || second.action !== "ask") throw new Error("both have to be asked");
  expect(second).toMatchObject({ class: "external", pending: { name: "query_story", input: { a: 1 } } });
  // The second question has replaced the first, so the first call id is refused, and the failed
  // attempt leaves the second open.
  expect(() => permissions.resolvePending("s", first.pending.callId, true)).toThrow("not found for session");
  expect(permissions.getPending("s")).toBe(second.pending);
  const { callId } = second.pending;
  expect(permissions.resolvePending("s", callId, false)).toEqual({ callId, approved: false });
  expect(permissions.getPending("s")).toBeUndefined();
});
