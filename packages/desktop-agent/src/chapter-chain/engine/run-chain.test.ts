/*
 * Drives runChain through a short chain whose nodes answer from a script instead of asking a
 * model. startRun builds fresh nodes, starts the run and hands back its promise along with a list
 * of events, to which a node adds its id as soon as it runs. The tests then compare that order,
 * the record the run ends with and the calls its callbacks got. Scripts name only the nodes that
 * matter to a case; the others fall back to answers that let the run pass.
 */
import { expect, it, vi } from "vitest";
import type { ChainNodeDef, CheckpointStage, RunChainOptions, RunSnapshot } from "../../contracts/chapter-chain";
import { createAbortError } from "../../runs/abort";
import { resolveCheckpointStage, runChain } from "./run-chain";

/** A short chapter chain: plan, its review, draft, its judge, and the reading back. */
const NODES = [
  { id: "plan-node", produces: "chapter_brief" },
  { id: "plan-review-node", produces: "plan_review", stage: "brief" },
  { id: "writer-agent", produces: "draft.initial", stage: "draft" },
  { id: "route-agent", produces: "route_decision", stage: "final" },
  { id: "ledger-node", produces: "ledger" },
] as const;
type NodeId = (typeof NODES)[number]["id"];

/**
 * A cap counts the times back, not the laps: with cap 2 the plan can be written three times.
 */
const LOOPS = [
  { from: "plan-node", through: "plan-review-node", cap: 2 },
  { from: "writer-agent", through: "route-agent", cap: 3 },
];

/** What a node leaves; of a list one item each time it runs, the last one again and again. */
type Script = Partial<Record<NodeId, unknown>>;
const SMOOTH: Script = { "plan-review-node": { verdict: "pass" }, "route-agent": { decision: "accept_as_truth" } };

/**
 * With "needs" the ledger node requires that artifact key, which is how a test gets a blocked
 * node. The other options go to runChain and take precedence over the defaults set below.
 */
function startRun(script: Script, more: Partial<RunChainOptions> & { needs?: string; signal?: AbortSignal } = {}) {
  const { needs, signal = new AbortController().signal, ...options } = more;
  const events: string[] = [];
  const chain = NODES.map(({ id, produces, ...node }): ChainNodeDef => {
    // Flattening makes a list of one out of a single answer and copies a given list, so the
    // shift() below doesn't eat up a script that a test uses for several runs.
    const left = [script[id] ?? SMOOTH[id] ?? {}].flat();
    return {
      id,
      checkpointStage: "stage" in node ? node.stage : undefined,
      node: {
        contract: {
          nodeId: id,
          displayName: id,
          inputSchemaName: "",
          outputSchemaName: "",
          requiredArtifactKeys: id === "ledger-node" && needs ? [needs] : [],
          producedArtifactKeys: [produces],
          sideEffects: [],
        },
        async run({ run }) {
          events.push(id);
          // The last answer stays in the list and is given again on every later lap. A function is
          // called with the live run, so it can write further artifacts or throw.
          const artifact = left.length > 1 ? left.shift() : left[0];
          return { stateKey: produces, artifact: typeof artifact === "function" ? artifact(run) : artifact };
        },
      },
    };
  });
  // Not awaited here, so that a test can also look at the events of a run that rejects.
  const ended = runChain(
    {
      chain,
      loops: LOOPS,
      initialArtifacts: {},
      requirement: "e1",
      // Only other outcomes are added, as "writer-agent error"; a node that ends well leaves just
      // its id.
      onNodeDone: (id, status) => status !== "done" && events.push(`${id} ${status}`),
      ...options,
    },
    { sessionContext: { id: "s", projectPath: "/novel" }, signal },
  );
  return { events, ended };
}

const timesRun = (events: string[], id: NodeId) => events.filter((event) => event === id).length;

it("runs to the end and has the accepted chapter made ready last", async () => {
  const asked: CheckpointStage[] = [];
  // Copies the ledger at the moment of the call. Finding it in chapter_accept below proves that
  // the call came after the last node.
  const onAccept = vi.fn((run: RunSnapshot) => ({ chapterId: "c1", ledger: run.artifacts.ledger }) as never);
  const { events, ended } = startRun(SMOOTH, {
    onAccept,
    nowISO: "2030-01-01",
    onCheckpoint: async (stage) => void asked.push(stage),
  });
  const run = await ended;
  expect(events).toEqual(NODES.map(({ id }) => id));
  expect(asked).toEqual(["brief", "draft", "final"]);
  expect(run).toMatchObject({ status: "completed", currentNodeId: null, pendingNodes: [], errors: [] });
  expect(run.artifacts.chapter_accept).toEqual({ chapterId: "c1", ledger: {} });
  expect(onAccept).toHaveBeenCalledExactlyOnceWith(run, { nowISO: "2030-01-01" });

  // Only a result with a chapterId is stored, so a skipped acceptance leaves no artifact behind.
  const skipped = await startRun(SMOOTH, { onAccept: () => ({ skipReason: "no-chapter" }) as never }).ended;
  expect(skipped.artifacts).not.toHaveProperty("chapter_accept");
});

it("sends the plan back twice, then leaves the review's findings to the author", async () => {
  const review = { verdict: "revise", summary: "动机不足", findings: [{ note: "为何下山" }] };
  // The same review every time is no stall: that check applies to "auto_revise" alone, so the
  // plan's loop runs until its cap.
  const { events, ended } = startRun({ "plan-review-node": review });
  const run = await ended;
  expect(timesRun(events, "plan-node")).toBe(3);
  expect(run).toMatchObject({ status: "paused", escalatePause: true, currentNodeId: "plan-review-node" });
  // Only the route judge's loop counts revisions; going back to the plan leaves the count unset.
  expect(run.revisionCount).toBeUndefined();
  expect(run.artifacts.plan_review).toEqual({
    ...review,
    verdict: "escalate",
    summary: "动机不足；规划环回环上限（cap 2）耗尽，升级裁决",
  });
  expect(run.errors).toEqual(['loop cap (2) reached at "plan-review-node"; forced escalate']);
});

it("sends the text back as often as the loop allows", async () => {
  // The four drafts have to differ, or the stall check would end the run before the cap of 3 does.
  const revise = { "route-agent": { decision: "auto_revise" }, "writer-agent": ["一", "二", "三", "四"].map(draftOf) };
  const onVerdictOverwritten = vi.fn();
  const onAccept = () => ({ chapterId: "c1" }) as never;
  const { events, ended } = startRun(revise, { onVerdictOverwritten, onAccept });
  const run = await ended;
  const decision = { decision: "escalate_user", reason: "loop cap (3) reached; escalating to user" };
  expect(timesRun(events, "writer-agent")).toBe(4);
  expect(run).toMatchObject({ status: "paused", revisionCount: 3, artifacts: { route_decision: decision } });
  // An escalation in the route judge's words has the chapter made ready before the pause.
  expect(run.artifacts.chapter_accept).toEqual({ chapterId: "c1" });
  expect(onVerdictOverwritten).toHaveBeenCalledExactlyOnceWith("route-agent", run, {
    stateKey: "route_decision",
    artifact: decision,
  });

  // With cap 0 the first "auto_revise" already finds 0 < 0 false and escalates without a lap back.
  const once = await startRun(revise, { loops: [{ ...LOOPS[1]!, cap: 0 }] }).ended;
  expect(once.errors).toEqual(['loop cap (0) reached at "route-agent"; forced escalate']);
});

it("stops when a lap changed neither the text nor the guard's verdict", async () => {
  const script = { "route-agent": { decision: "auto_revise" }, "writer-agent": draftOf("夜雨") };
  const fresh = startRun(script);
  const run = await fresh.ended;
  // The first lap starts without a draft and so leaves no fingerprint. The second starts with one
  // to remember, and the third would start with the same: the run stops there, after two drafts.
  expect(timesRun(fresh.events, "writer-agent")).toBe(2);
  expect(run).toMatchObject({ status: "paused", escalatePause: true, currentNodeId: "route-agent" });
  expect(run.errors).toEqual([
    'loop cap short-circuit (deterministic stall: draft.initial.text unchanged + revision_guard verdict "" repeated) at "route-agent"; forced escalate',
  ]);

  // Here the draft is there from the start, so its fingerprint is taken before the first lap and
  // one unchanged draft is enough to stop.
  const resumed = startRun(script, { initialArtifacts: { "draft.initial": draftOf("夜雨") } });
  await resumed.ended;
  expect(timesRun(resumed.events, "writer-agent")).toBe(1);

  let guardRuns = 0;
  const judged = startRun({
    ...script,
    "writer-agent": (run: RunSnapshot) => {
      // A new guard verdict each time makes the laps differ although the text does not, so only
      // the cap ends the loop, after 1 + 3 drafts.
      run.artifacts.revision_guard = { verdict: `${guardRuns++}` };
      return draftOf("夜雨");
    },
  });
  await judged.ended;
  expect(timesRun(judged.events, "writer-agent")).toBe(4);
});

// The second row answers in the field "decision", so the escalation keeps to the route judge's
// words; the empty answer gets the plan reviewer's "verdict".
it.each([
  [{}, "", { verdict: "escalate" }],
  [{ decision: "maybe" }, "maybe", { decision: "escalate_user" }],
])("never takes %j for a yes", async (verdict, value, expected) => {
  const run = await startRun({ "route-agent": verdict }).ended;
  expect(run).toMatchObject({ status: "paused", escalatePause: true });
  expect(run.artifacts.route_decision).toEqual({
    ...expected,
    reason: `through 节点产出未知判决值 "${value}"，升级裁决`,
  });
  expect(run.errors).toEqual([`unknown loop verdict "${value}" at through node "route-agent" → forced escalate`]);
});

it("lets a failed revision plan overrule the judge, but only in its own lap", async () => {
  const failure = { optimizer_failed: { optimizer_failed: true } };
  // A failure left over from before is deleted on entering a lap, so it can't overrule this run's
  // judge.
  expect(await startRun(SMOOTH, { initialArtifacts: failure }).ended).toMatchObject({ status: "completed" });

  // Sets the signal within the lap, after that deletion. The judge's default "accept_as_truth"
  // then has to give way to it.
  const writer = (run: RunSnapshot) => {
    Object.assign(run.artifacts, failure);
    return draftOf("夜雨");
  };
  const run = await startRun({ "writer-agent": writer }).ended;
  expect(run.artifacts.route_decision).toMatchObject({ decision: "escalate_user" });
  expect(run.errors).toEqual(['revision intent compile failed (optimizer_failed) at "route-agent"; forced escalate']);
});

it("ends with the reason when a node cannot do its work", async () => {
  const thrown = startRun({
    "writer-agent": () => {
      throw new Error("disk full");
    },
  });
  expect(await thrown.ended).toMatchObject({
    status: "error",
    currentNodeId: null,
    completedNodes: ["plan-node", "plan-review-node"],
    artifacts: { "draft.initial": { error: true, nodeId: "writer-agent", message: "threw: disk full" } },
    errors: ['node "writer-agent" error: threw: disk full'],
  });
  expect(thrown.events.at(-1)).toBe("writer-agent error");

  // A listener that throws must not change how the run ends: it is still "blocked", with its one
  // error line.
  const onNodeBlocked = vi.fn(() => {
    throw new Error("window closed");
  });
  const blocked = startRun(SMOOTH, { needs: "settings", onNodeBlocked });
  const line = 'node "ledger-node" blocked: missing required artifacts [settings]';
  expect(await blocked.ended).toMatchObject({ status: "blocked", errors: [line], pendingNodes: ["ledger-node"] });
  expect(onNodeBlocked).toHaveBeenCalledWith("ledger-node", line);

  // A required artifact counts as present once its key is there, even with null as its value.
  const present = startRun(SMOOTH, { needs: "settings", initialArtifacts: { settings: null } });
  expect(await present.ended).toMatchObject({ status: "completed" });
});

it("hands out the live record, so that a stored run knows how it stopped", async () => {
  let stored: RunSnapshot | undefined;
  const run = await startRun(SMOOTH, {
    onCheckpoint: async (stage, live) => {
      stored = live;
      return { action: stage === "final" ? "pause" : "continue" };
    },
  }).ended;
  // The same object, not a copy: the status set after the checkpoint shows in what the callback
  // kept.
  expect(stored).toBe(run);
  expect(run).toMatchObject({ status: "paused", currentNodeId: "route-agent", pendingNodes: ["ledger-node"] });
  // A pause asked for by a checkpoint is no escalation, so the flag stays unset.
  expect(run.escalatePause).toBeUndefined();
});

it("goes on from the first node that is not done", async () => {
  // The judge is marked as done but the writer before it is not, so both run. The judge keeps its
  // old place in completedNodes and isn't listed twice.
  const { events, ended } = startRun(SMOOTH, {
    resumedCompletedNodes: ["plan-node", "plan-review-node", "route-agent"],
  });
  const run = await ended;
  expect(events).toEqual(["writer-agent", "route-agent", "ledger-node"]);
  expect(run.completedNodes).toEqual(["plan-node", "plan-review-node", "route-agent", "writer-agent", "ledger-node"]);
});

it("asks for the last word on an escalated text once when it goes on", async () => {
  const upToRoute = NODES.slice(0, 4).map(({ id }) => id);
  const onCheckpoint = vi.fn(async () => ({ action: "pause" }) as const);
  const onAccept = vi.fn();
  const resume = (initialArtifacts: Record<string, unknown>) =>
    startRun(SMOOTH, { initialArtifacts, resumedCompletedNodes: upToRoute, onCheckpoint, onAccept }).ended;

  const asked = await resume({ route_decision: { decision: "escalate_user" } });
  expect(asked).toMatchObject({ status: "paused", currentNodeId: "route-agent" });
  expect(onCheckpoint).toHaveBeenCalledExactlyOnceWith("final", asked);
  // Only the artifacts are carried over from the paused run, so they alone must tell that the
  // question was already asked.
  expect(await resume(asked.artifacts)).toMatchObject({ status: "completed" });
  expect(await resume({ route_decision: { decision: "accept_as_truth" } })).toMatchObject({ status: "completed" });
  // The mocks are shared by all three resumes, so these counts cover them together.
  expect(onCheckpoint).toHaveBeenCalledOnce();
  expect(onAccept).toHaveBeenCalledOnce();
});

it("stores an aborted run without waiting, even when storing fails", async () => {
  const stop = new AbortController();
  const onCheckpoint = vi.fn(async (_stage: CheckpointStage, run: RunSnapshot) => {
    if (run.status === "aborted") throw new Error("disk full");
    return undefined;
  });
  const writer = () => {
    stop.abort();
    throw createAbortError();
  };
  const running = startRun({ "writer-agent": writer }, { signal: stop.signal, onCheckpoint });
  const snapshot = {
    status: "aborted",
    currentNodeId: "writer-agent",
    completedNodes: ["plan-node", "plan-review-node"],
  };
  await expect(running.ended).rejects.toMatchObject({ name: "AbortError", message: "chain run aborted", snapshot });
  // The second "brief" is the storing of the aborted run. The writer never finished, so the stage
  // is still that of the plan's review.
  expect(onCheckpoint.mock.calls.map(([stage]) => stage)).toEqual(["brief", "brief"]);

  onCheckpoint.mockClear();
  // The signal is aborted before the start, so there is no current node and nothing is stored.
  const late = startRun(SMOOTH, { signal: stop.signal, onCheckpoint });
  await expect(late.ended).rejects.toMatchObject({ snapshot: { status: "aborted", currentNodeId: null } });
  expect(onCheckpoint).not.toHaveBeenCalled();
});

// The messages are matched as parts of the whole text. In the last row "from" and "through" are
// the same node, which is allowed, so the check gets as far as the cap.
it.each([
  [
    { from: "plan-node", through: "nobody", cap: 1 },
    'loops[0].from("plan-node") or .through("nobody") not found in chain',
  ],
  [{ from: "route-agent", through: "plan-node", cap: 1 }, "loops[0].from index (3) must be <= through index (0)"],
  [{ from: "plan-node", through: "plan-node", cap: -1 }, "loops[0].cap must be >= 0 (got -1)"],
])("refuses the loop %j", async (loop, message) => {
  await expect(startRun(SMOOTH, { loops: [loop] }).ended).rejects.toThrow(`runChain: ${message}`);
});

it("names the stage of a paused node", () => {
  const chain = [{ id: "route-agent", checkpointStage: "final" }, { id: "ledger-node" }] as ChainNodeDef[];
  expect(["route-agent", "ledger-node", null].map((id) => resolveCheckpointStage(chain, id))).toEqual([
    "final",
    undefined,
    undefined,
  ]);
});

function draftOf(text: string) {
  return { text };
}
