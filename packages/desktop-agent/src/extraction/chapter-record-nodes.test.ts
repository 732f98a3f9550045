/*
 * Runs the nodes that record an accepted chapter (story-time drift, mention ledger, summary)
 * against tools answered in memory, and compares the artifact that each returns. Where the
 * exchange with a tool matters, the recorded calls are compared too. The tests share one chapter
 * brief for episode e1 and one helper that builds the run. The last test takes the summary and the
 * mention ledger through the same four failures, since neither may throw and stop the chain.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { ChainNode, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { createChapterSummaryNode } from "./chapter-summary-node";
import { createMentionLedgerNode } from "./mention-ledger-node";
import { createStoryTimeDriftNode } from "./story-time-drift-node";

// The degraded paths below log warnings on purpose, and these would otherwise fill the test
// output.
beforeAll(() => {
  logger.level = "silent";
});
// Whatever was mocked through vi is put back, so that nothing carries over into the next test.
afterEach(() => vi.restoreAllMocks());

const chapter = { chapter_brief_input: { episodeId: "e1" } };
/**
 * The double cast lets an object with three fields pass as a whole RunSnapshot. A node that begins
 * to read another field of the run finds undefined here, and the compiler will not say so.
 */
const runNode = async (node: ChainNode, artifacts: Record<string, unknown>) => {
  const run = { runId: "r1", projectPath: "/长夜", artifacts } as unknown as RunSnapshot;
  return (await node.run({ requirement: "", run })).artifact;
};

it("tells which facts of a chapter lie outside the time of its scenes", async () => {
  // Two of these scenes belong to the telling of e1: its own at 10, and one of e2 at 15 that is
  // presented in e1. They span the window 10 to 15. The e2 scene at 90 has no such span and must
  // not widen it.
  const scenes = [
    { episodeId: "e1", storyTime: 10 },
    { episodeId: "e2", storyTime: 15, presentationSpans: [{ episodeId: "e1" }] },
    { episodeId: "e2", storyTime: 90 },
  ];
  // One write below the window, one on each of its edges, one above it, and a fractional time. The
  // edges count as inside, so 10 and 15 bring no warning, while 9 is "before" and 16 is "after".
  // The 3.5 is expected to bring none either, although it is smaller than 10.
  const writes = [9, 10, 15, 16, 3.5].map((storyTime) => ({ sliceId: `e1:${storyTime}`, storyTime }));
  const check = (artifacts: object) => runNode(createStoryTimeDriftNode(), { ...chapter, ...artifacts });
  const window = { windowMin: 10, windowMax: 15 };
  expect(await check({ "world_state.events": { writes }, scene_graph: { nodes: scenes } })).toEqual({
    runId: "r1",
    episodeId: "e1",
    checked: true,
    ...window,
    warnings: [
      { sliceId: "e1:9", storyTime: 9, direction: "before", ...window },
      { sliceId: "e1:16", storyTime: 16, direction: "after", ...window },
    ],
    summary: "drift: 2 slice(s) outside chapter scene storyTime window",
  });
  // Without a scene graph there is no window to compare with: the check still counts as done, with
  // no warnings and no bounds in the result.
  expect(await check({ "world_state.events": { writes } })).toEqual({
    runId: "r1",
    episodeId: "e1",
    checked: true,
    warnings: [],
    summary: "ok: all slices within chapter scene storyTime window",
  });
  // A bare list in place of an object with `writes` counts as having no world events, which is
  // told apart from a chapter that was checked and found in order.
  expect(await check({ "world_state.events": [] })).toMatchObject({ checked: false, skipped: "no_world_events" });
  expect(await runNode(createStoryTimeDriftNode(), {})).toMatchObject({ episodeId: null, skipped: "no_episodeId" });
});

it("hands the ledger what only the run knows of the cast", async () => {
  const calls = answerTools({
    record_episode_mentions: () => ({ ok: true, rowCount: 2, signals: [{}], synopsis: "applied", degradedReasons: [] }),
  });
  const scene = { episodeId: "e1", storyTime: 1 };
  // The first two scenes are told in e1 and together name lin, bridge, lin and anna, which must
  // reach the tool as anna, bridge, lin: without the double and in sorted order. The ring belongs
  // to a scene told in e2 alone. The last scene has no assetRefs at all and must not break the
  // collection.
  const scene_graph = {
    nodes: [
      { ...scene, assetRefs: ["lin", "bridge"] },
      { ...scene, episodeId: "e2", presentationSpans: [{ episodeId: "e1" }], assetRefs: ["lin", "anna"] },
      { ...scene, episodeId: "e2", assetRefs: ["ring"] },
      scene,
    ],
  };
  const draft = { "draft.initial": { title: "雨夜", text: "雨停了。" } };
  const declaration = { synopsis: " 雨停了 ", present: [{ name: "林晚" }], mentioned: [] };
  const record = (artifacts: object) => runNode(createMentionLedgerNode(), { ...chapter, ...draft, ...artifacts });
  // The tool's empty degradedReasons must not show up in the artifact, while its signals are
  // passed on as they came.
  expect(await record({ scene_graph, cast_declaration: { source: "declared", declaration } })).toEqual({
    runId: "r1",
    episodeId: "e1",
    ok: true,
    rowCount: 2,
    signals: [{}],
    synopsis: "applied",
    summary: "recorded e1: 2 row(s)",
  });
  // A blank synopsis makes the whole declaration invalid, and the one scene names no assets. Both
  // fields are then missing from the second call below, and the draft text is still sent.
  await record({
    scene_graph: { nodes: [scene] },
    cast_declaration: { declaration: { ...declaration, synopsis: " " } },
  });
  // The synopsis arrives trimmed because the node sends what the schema parsed, not the raw
  // artifact. The draft's title is not sent.
  expect(calls.map(({ parameters }) => parameters)).toEqual([
    {
      episodeId: "e1",
      draftText: "雨停了。",
      declaration: { ...declaration, synopsis: "雨停了" },
      plannedAssetRefs: ["anna", "bridge", "lin"],
    },
    { episodeId: "e1", draftText: "雨停了。" },
  ]);
});

it("keeps what the summary says of itself", async () => {
  // No checkpointCount is given, so the artifact must say 0. The degradedNote sits inside the
  // tool's `summary` object and has to be lifted out, because the artifact's own `summary` is a
  // line of text.
  const metadata = { ok: true, tokenEstimate: 90, truncated: true, summary: { degradedNote: "缺大纲" } };
  answerTools({ materialize_chapter_summary: () => metadata });
  expect(await runNode(createChapterSummaryNode(), chapter)).toEqual({
    runId: "r1",
    episodeId: "e1",
    ok: true,
    tokenEstimate: 90,
    truncated: true,
    checkpointCount: 0,
    degradedNote: "缺大纲",
    summary: "materialized e1",
  });
});

it("sums up no chapter that the world state knows only in part: it has to be read again", async () => {
  const calls = answerTools({
    materialize_chapter_summary: () => ({ ok: true }),
    degrade_episode_mentions: () => ({ ok: true }),
  });
  // One failed axis is enough to hold the summary back.
  const half = { ...chapter, "world_state.events": { failedAxes: ["cognitive"] } };
  const reason = expect.stringContaining("认知轴没有读成");
  expect(await runNode(createChapterSummaryNode(), half)).toMatchObject({ ok: false, reason });
  // The materializing tool is registered and would have answered, so this list also proves that it
  // was not called. Just the marking of the former mentions goes out.
  expect(calls).toEqual([{ id: "degrade_episode_mentions", parameters: { episodeId: "e1", isSameText: true } }]);
});

/**
 * The two nodes report this refusal differently: the summary joins both texts into its reason, as
 * "handler_write_failed: disk full", while the mention ledger says "handler_rejected" and names
 * write_failed in its summary line alone.
 */
const refusal = { ok: false, reason: "write_failed", error: "disk full" };
const failing = () => {
  throw new Error("gone");
};
it.each([
  {
    name: "the summary",
    createNode: createChapterSummaryNode,
    tool: "materialize_chapter_summary",
    reasons: ["no_episodeId", "tool_not_registered", "handler_write_failed: disk full", "execute_failed: gone"],
  },
  {
    name: "the mention ledger",
    createNode: createMentionLedgerNode,
    tool: "record_episode_mentions",
    reasons: ["no_episodeId", "tool_not_registered", "handler_rejected", "execute_failed"],
  },
])("lets the chain go on without $name, and says why", async ({ createNode, tool, reasons }) => {
  // The order of the four runs has to match `reasons`, `episodeIds` and `summaries`, which are
  // joined by position: no episode, no tool, a refusal, a throw.
  const calls = answerTools({ [tool]: () => refusal });
  const results = [await runNode(createNode(), {})];
  // Checked before the tools are answered anew: without an episode the node must give up before it
  // calls anything.
  expect(calls).toEqual([]);
  answerTools({});
  results.push(await runNode(createNode(), chapter));
  answerTools({ [tool]: () => refusal });
  results.push(await runNode(createNode(), chapter));
  answerTools({ [tool]: failing });
  results.push(await runNode(createNode(), chapter));
  const episodeIds = [null, "e1", "e1", "e1"];
  const summaries = ["skip: no episodeId", "skip: tool not registered", "degraded: write_failed", "degraded: gone"];
  expect(results).toMatchObject(
    reasons.map((reason, at) => ({ ok: false, reason, episodeId: episodeIds[at], summary: summaries[at] })),
  );
});
