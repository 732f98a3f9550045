import type { AgentStreamEvent, BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { type AppStore, createAppStore } from "../../store/app-store";
import { handleAgentStreamEvent } from "./apply-event";

let store: AppStore;
let session: string;

beforeEach(() => {
  vi.useFakeTimers();
  installLocalStorage();
  session = crypto.randomUUID();
  store = createAppStore({ getAgentSession: async () => null } as unknown as BrimelDesktop);
});
afterEach(() => {
  tell("done", { status: "completed" });
  vi.useRealTimers();
});

const tell = (type: string, data: object, sessionId = session) =>
  handleAgentStreamEvent(store, { type, data, sessionId, projectPath: "/长夜/" } as unknown as AgentStreamEvent);
const say = (delta: string, more: object = {}, sessionId = session) =>
  tell(
    "chain-delta",
    { nodeId: "draft-writer-agent", role: "writer", messageId: "m1", channel: "text", seq: 1, delta, ...more },
    sessionId,
  );
const think = (delta: string, more: object = {}, sessionId = session) =>
  say(delta, { channel: "reasoning", ...more }, sessionId);
const nodeDone = (nodeId: string, status = "done", sessionId = session) =>
  tell("chain-node-done", { nodeId, status }, sessionId);
const endRun = (status: string, sessionId = session) => nodeDone("__chain_run__", status, sessionId);
const run = () => store.getState().chainRunBySession[session];
const timeline = (sessionId = session) => store.getState().chainTimelineBySession[sessionId];
const reasoningOf = (sessionId = session) =>
  timeline(sessionId)?.entries.map(({ reasoning }) => reasoning.map(({ text }) => text));
const flush = (ms = 250) => vi.advanceTimersByTime(ms);

it("follows a run from node to node, and begins anew with the next one", () => {
  say("雨");
  flush();
  expect(run()).toMatchObject({ status: "running", streamNodeId: "draft-writer-agent", streamText: "雨" });
  say("风", { messageId: "m2" });
  expect(run()?.streamText).toBe("雨");
  flush();
  expect(run()?.streamText).toBe("风");
  nodeDone("draft-writer-agent");
  nodeDone("draft-writer-agent");
  nodeDone("lint-node", "blocked");
  expect(run()).toMatchObject({
    completedNodes: ["draft-writer-agent"],
    currentNodeId: "lint-node",
    errorNodeId: "lint-node",
    streamText: "风",
    streaming: false,
  });
  tell("model-fallback", { nodeId: "lint-node", from: {}, to: {}, reason: "quota", attempt: 1 });
  expect(run()?.modelSwitch).toMatchObject({ nodeId: "lint-node" });
  expect(store.getState().chainRunAnchorByProject).toEqual({ "/长夜": session });

  say("雪", { seq: 2 });
  expect(run()?.streamText).toBe("");
  endRun("completed");
  expect(run()).toMatchObject({ status: "completed", streamText: "雪" });
  nodeDone("route-agent");
  expect(run()).toMatchObject({ status: "running", completedNodes: ["route-agent"] });
  expect(run()).not.toHaveProperty("modelSwitch");
});

it("writes a long text half as often", () => {
  say("");
  flush();
  say("字".repeat(20_000));
  flush();
  expect(run()?.streamText).toHaveLength(20_000);
  say("字");
  flush();
  expect(run()?.streamText).toHaveLength(20_000);
  flush();
  expect(run()?.streamText).toHaveLength(20_001);
});

it.each([
  ["completed", "completed", "idle"],
  ["auto_revise_pending", "completed", "idle"],
  ["aborted", "aborted", "idle"],
  ["blocked", "error", "error"],
])("a run that ends as %s counts as %s", (told, status, phase) => {
  endRun(told);
  expect(run()).toMatchObject({ status });
  expect(store.getState().agentRunStates[session]).toMatchObject({ phase, projectPath: "/长夜/" });
});

it("waits with a paused run, also past the end of the turn, and goes on with the first new text", () => {
  think("想");
  endRun("paused");
  think("晚到的");
  tell("done", { status: "completed" });
  expect(run()?.status).toBe("paused");
  expect(reasoningOf()).toEqual([["想"]]);
  expect(timeline()).not.toHaveProperty("runEnded");
  say("接着写");
  expect(run()).toMatchObject({ status: "running", streaming: true });

  store.setState({
    pausedReviewBySession: { [session]: { type: "chapter_review", stage: "draft", resumeOptions: [] } },
    reviewResumingBySession: { [session]: true },
  });
  tell("done", { status: "completed" });
  expect(run()?.status).toBe("running");
  store.setState({ reviewResumingBySession: {} });
  tell("done", { status: "completed" });
  expect(run()?.status).toBe("aborted");
  expect(timeline()?.runEnded).toBe(true);
});

it("keeps the course and the findings of a run that waits again after it could not go on", () => {
  const findings = { route: "", items: [], at: 1 };
  nodeDone("draft-writer-agent");
  endRun("paused");
  store.setState({ escalateFindingsBySession: { [session]: findings } });
  endRun("error");
  expect(timeline()?.runEnded).toBe(true);
  endRun("paused");
  expect(timeline()).toMatchObject({ entries: [{ nodeId: "draft-writer-agent" }], runEnded: false });
  nodeDone("lint-node", "error");
  nodeDone("lint-node");
  expect(run()?.errorNodeId).toBeNull();
  expect(store.getState().escalateFindingsBySession[session]).toBe(findings);
});

it("tells the course of a run: each node with its tools, its result and its thoughts by round", () => {
  const tool = { nodeId: "lint-node", toolName: "search", inputSummary: "", resultCount: 1, status: "ok" };
  const summary = { kind: "line", line: "通过" };
  tell("chain-tool", tool);
  expect(timeline()?.entries).toMatchObject([{ nodeId: "lint-node", seq: -1 }]);
  tell("chain-node-artifact", { nodeId: "lint-node", role: "lint", seq: 3, summary });
  think("一", { nodeId: "lint-node", seq: 3 });
  flush();
  think("一", { nodeId: "lint-node", seq: 3 });
  think("二", { nodeId: "lint-node", seq: 3, messageId: "m2" });
  nodeDone("lint-node", "error");
  think("三", { nodeId: "lint-node", seq: 4, messageId: "m3" });
  flush();
  expect(timeline()?.entries).toMatchObject([
    { seq: 3, status: "error", tools: [tool], summary, reasoning: [{ text: "一一" }, { text: "二" }] },
    { seq: 4, status: "running", reasoning: [{ text: "三" }] },
  ]);

  store.setState({ escalateFindingsBySession: { [session]: { route: "", items: [], at: 1 } } });
  endRun("completed");
  say("下一章");
  expect(timeline()?.entries).toMatchObject([{ nodeId: "draft-writer-agent", status: "running", reasoning: [] }]);
  const begun = timeline();
  say("下雨了");
  expect(timeline()).toBe(begun);
  expect(store.getState().escalateFindingsBySession).toEqual({});
});

it("gives up old reasoning: the oldest of a run, then that of ended runs that nobody looks at", () => {
  const thinkLong = (sessionId: string, rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      think("思".repeat(30_000), { messageId: `m${round}` }, sessionId);
      flush();
    }
  };
  thinkLong(session, 15);
  expect(
    reasoningOf()
      ?.flat()
      .map(({ length }) => length),
  ).toEqual(Array(13).fill(20_000));

  const others = Array.from({ length: 8 }, () => crypto.randomUUID());
  const [watched = "", oldest = "", ...later] = others;
  store.setState({ selectedChainSessionId: watched });
  for (const id of others) {
    thinkLong(id, 13);
    endRun("completed", id);
  }
  expect(reasoningOf(oldest)).toEqual([[]]);
  for (const id of [session, watched, ...later]) expect(reasoningOf(id)?.flat()).toHaveLength(13);
});
