/*
 * These tests drive a whole agent runtime through `runChapterChain`, with a short scripted chain
 * in place of the real nodes. They follow one project through pause, resume, redo, abort and
 * failure, and check each time who may enter it next. The scripted nodes talk to the tests through
 * two module variables: `nodesRun` records which of them worked, and `whileWriting` lets a test
 * act in the middle of the writer's work. Both are reset before each test, along with the runtime.
 * The last test needs no runtime and calls the reporter's engine callbacks directly.
 */
import type { ChainEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { type ScriptedNode, scriptedChain } from "../../../../tests/support/scripted-chain";
import { emitChainNodeArtifactFor } from "../chapter-chain/node-lines/with-node-artifact";
import type { ChapterChain, CheckpointPolicy, RunSnapshot } from "../contracts/chapter-chain";
import { createChainReporter } from "./chain-events";

/**
 * Of the scripted nodes only route-agent has the stage "final", so a run in this mode halts after
 * the judge and before world-merge-node.
 */
const askAtTheEnd: CheckpointPolicy = { pauseStages: ["final"], escalateMode: "ask" };
const goOn = { resume: { fromSnapshot: true } };

/** What the writer does besides its draft. */
let whileWriting: (() => Promise<void>) | undefined;
/**
 * Only nodes with a `work` function that records itself show up here; brief-compiler-node never
 * does, even when it runs.
 */
let nodesRun: string[];
const archive = vi.fn<ChapterChain["writeDraftCheckpointArchive"]>();
let agents: AgentRuntimeInTest;

// `nodes` is declared further down. That works because the hook runs only after the whole module
// has been evaluated.
beforeEach(() => {
  whileWriting = undefined;
  nodesRun = [];
  archive.mockReset().mockResolvedValue("draft-v1.md");
  agents = startAgentRuntime(scriptedChain(nodes, { writeDraftCheckpointArchive: archive }));
});
afterEach(() => agents.close());

const nodes: ScriptedNode[] = [
  { id: "brief-compiler-node", produces: "chapter_brief" },
  {
    id: "draft-writer-agent",
    stage: "draft",
    produces: "draft.initial",
    // The order matters to the tests: one delta, the model's answer, the hook, a second delta, and
    // only then the draft. Whatever a test does in the hook happens while the run is active and
    // before the draft is handed over.
    async work(_run, { onNodeDelta, generate, signal = new AbortController().signal }) {
      nodesRun.push("draft-writer-agent");
      const piece = {
        nodeId: "draft-writer-agent",
        role: "draft-writer-agent",
        messageId: "m",
        channel: "text",
      } as const;
      onNodeDelta?.({ ...piece, delta: "夜" });
      const { content } = await generate({ messages: [], systemPrompt: "", tools: [], abort: signal });
      // A rejection here fails the node and with it the run, so failing expectations inside a hook
      // surface in the test as well.
      await whileWriting?.();
      onNodeDelta?.({ ...piece, delta: "雨" });
      return { text: content };
    },
  },
  { id: "route-agent", stage: "final", produces: "route_decision", work: () => nodesRun.push("route-agent") },
  { id: "world-merge-node", produces: "world_state.events", work: () => nodesRun.push("world-merge-node") },
];

/**
 * Spells out the complete refusal, since the tests compare with `toEqual`. The id is that of the
 * session holding the project, not of the one refused.
 */
function refusedFor(sessionId: string) {
  return { status: "error", errors: [`chain_run_active|heldBy=${sessionId}`] };
}

it("waits for the author, keeps the project meanwhile, and goes on where it stopped", async () => {
  const { runtime, leader, projectPath, generate } = agents;
  const brief = { chapter_brief_input: { episodeId: "ep-1" } };
  const paused = await runtime.runChapterChain(leader.id, brief, { mode: askAtTheEnd });
  expect(paused).toEqual({ status: "paused", errors: [], pausedStage: "final" });
  expect(runtime.getChainSnapshot(leader.id)).toMatchObject({ status: "paused", currentNodeId: "route-agent" });
  // The archived text is the model's answer, which the writer returned, and not the streamed
  // deltas "夜" and "雨".
  expect(archive).toHaveBeenCalledExactlyOnceWith(projectPath, "ep-1", "好的");
  const [call] = generate.mock.lastCall!;
  expect(call.lane).toBe("background");
  // Model calls are booked on the child session that the run has opened, not on the leader's own.
  expect(leader.children).toEqual([call.sessionId]);

  // The trailing `/.` spells the same folder differently, so the refusals below also show that the
  // guard compares normalized paths.
  const another = runtime.createSession({ agentName: "writer", projectPath: `${projectPath}/.` });
  expect(await runtime.runChapterChain(another.id, {})).toEqual(refusedFor(leader.id));
  expect(await runtime.runChapterChain(another.id, {}, goOn)).toEqual(refusedFor(leader.id));
  // The holder itself may not start afresh over its own pause; it has to go on with it or clear
  // it.
  expect(await runtime.runChapterChain(leader.id, {})).toEqual(refusedFor(leader.id));

  nodesRun = [];
  expect(await runtime.runChapterChain(leader.id, {}, goOn)).toMatchObject({ status: "completed" });
  // The brief, the writer and the judge were done before the pause, so only the last node is left
  // to work.
  expect(nodesRun).toEqual(["world-merge-node"]);
  expect(await runtime.runChapterChain(another.id, {}, { mode: askAtTheEnd })).toMatchObject({ status: "paused" });

  expect(runtime.clearChainSnapshot(another.id)).toBe(true);
  // The second call finds no record any more. The first one has also given the project back, which
  // is why the leader can run next.
  expect(runtime.clearChainSnapshot(another.id)).toBe(false);
  expect(await runtime.runChapterChain(leader.id, {})).toMatchObject({ status: "completed" });
});

it("lets nothing into the project while a run is at work, not even its own session", async () => {
  const { runtime, leader, projectPath } = agents;
  // A pause is needed first, because the redo below starts from its stored record.
  await runtime.runChapterChain(leader.id, {}, { mode: askAtTheEnd });
  const another = runtime.createSession({ agentName: "writer", projectPath });
  whileWriting = async () => {
    expect(await runtime.runChapterChain(leader.id, {}, goOn)).toEqual(refusedFor(leader.id));
    expect(runtime.clearChainSnapshot(leader.id)).toBe(false);
    // The session can be deleted in the middle of its run, but the project stays held until that
    // run has ended.
    expect(runtime.deleteSession(leader.id)).toBe(true);
    expect(await runtime.runChapterChain(another.id, {})).toEqual(refusedFor(leader.id));
  };
  const redo = { nodeId: "draft-writer-agent" };
  expect(await runtime.runChapterChain(leader.id, {}, { redo, mode: askAtTheEnd })).toMatchObject({ status: "paused" });

  // Nobody could end that pause any more.
  whileWriting = undefined;
  expect(await runtime.runChapterChain(another.id, {})).toMatchObject({ status: "completed" });
});

it("can be stopped, and taken up again after it", async () => {
  const { runtime, leader } = agents;
  const stop = new AbortController();
  const events: ChainEvent[] = [];
  // The abort comes after the model has answered, so the writer still returns its draft and counts
  // as done. Going on therefore starts at route-agent.
  whileWriting = async () => stop.abort();
  const options = { abort: stop.signal, emitChainEvent: (event: ChainEvent) => events.push(event) };
  expect(await runtime.runChapterChain(leader.id, {}, options)).toEqual({ status: "aborted", errors: [] });
  // `__chain_run__` takes the place of a node id in the event that reports the end of the run
  // itself.
  expect(events.at(-1)).toEqual({ type: "chain-node-done", data: { nodeId: "__chain_run__", status: "aborted" } });
  expect(runtime.getChainSnapshot(leader.id)?.status).toBe("aborted");

  nodesRun = [];
  expect(await runtime.runChapterChain(leader.id, {}, goOn)).toMatchObject({ status: "completed" });
  expect(nodesRun).toEqual(["route-agent", "world-merge-node"]);
});

it("frees the project when a run fails, and says when there is no chapter chain", async () => {
  const { runtime, leader } = agents;
  whileWriting = async () => Promise.reject(new Error("provider gone"));
  // A provider failure rejects the call, unlike a refusal or an abort, which resolve with a
  // status.
  await expect(runtime.runChapterChain(leader.id, {})).rejects.toThrow("provider gone");
  whileWriting = undefined;
  // This is a fresh start without `goOn`, so it succeeds only if the failed run has let go of the
  // project.
  expect(await runtime.runChapterChain(leader.id, {})).toMatchObject({ status: "completed" });
  await expect(runtime.runChapterChain("unknown", {})).rejects.toThrow('session "unknown" not found');

  const without = startAgentRuntime();
  await expect(without.runtime.runChapterChain(without.leader.id, {})).rejects.toThrow("chapter chain not installed");
  without.close();
});

it("tells of the run as it goes, with a number for each time that a node answers", async () => {
  const { runtime, leader } = agents;
  const events: ChainEvent[] = [];
  const emitChainEvent = (event: ChainEvent) => events.push(event);
  const chapter = { episodeId: "e7", title: "靠岸" };
  const planned = { chapter_brief_input: { episodeId: "e7" }, episode_outlines: [{ id: "e7", title: "靠岸" }] };
  await runtime.runChapterChain(leader.id, planned, { mode: askAtTheEnd, emitChainEvent });
  // Both deltas carry 0 because they belong to one answer: the number counts answers, not pieces.
  // Events without `seq` show their status instead.
  expect(events.map(({ type, data }) => [type, "seq" in data ? data.seq : "status" in data && data.status])).toEqual([
    ["chain-node-done", "done"],
    ["chain-delta", 0],
    ["chain-delta", 0],
    ["chain-node-done", "done"],
    ["chain-node-done", "done"],
    ["chain-node-done", "paused"],
  ]);
  expect(events.at(-1)?.data).toEqual({ nodeId: "__chain_run__", status: "paused", pauseKind: "final", chapter });

  // Emptying the array in place keeps it the one that `emitChainEvent` pushes to.
  events.length = 0;
  await runtime.runChapterChain(leader.id, {}, { redo: { nodeId: "draft-writer-agent" }, emitChainEvent });
  // Nodes that the stored run still lists as done are reported before any work begins, route-agent
  // included, although it stands behind the writer. The writer's second answer then gets number 1.
  expect(events.slice(0, 3)).toMatchObject([
    { type: "chain-node-done", data: { nodeId: "brief-compiler-node", status: "done" } },
    { type: "chain-node-done", data: { nodeId: "route-agent", status: "done" } },
    { type: "chain-delta", data: { delta: "夜", seq: 1 } },
  ]);
});

it("leaves no node at work when the run overrules its verdict", async () => {
  const events: ChainEvent[] = [];
  const chain = { emitChainNodeArtifactFor } as ChapterChain;
  const { engineCallbacks } = createChainReporter(chain, "s1", (event) => events.push(event));
  const artifact = { decision: "escalate_user", reason: "loop cap (3) reached" };
  // The overwritten verdict is sent as an artifact first and the node is closed after it.
  engineCallbacks.onVerdictOverwritten("route-agent", {} as RunSnapshot, { stateKey: "route_decision", artifact });
  expect(events).toMatchObject([
    { type: "chain-node-artifact", data: { nodeId: "route-agent", summary: { decision: "escalate_user" } } },
    { type: "chain-node-done", data: { nodeId: "route-agent", status: "done" } },
  ]);
});
