/*
 * Checks what becomes of a director's reply: which parts enter the chapter's artifacts, which are
 * stored and which are only handed back. `direct` queues one model reply, sets the session's
 * permission mode, builds the artifacts from `PLAN` and runs the dispatch; each test then reads
 * the outcome, the artifacts, the request that went to the model, or what `story` has stored. The
 * runtime is started and `PLAN` written again before every test, while the story project itself
 * serves the whole file.
 */
import {
  assembleChapterChainArtifacts,
  promiseRegistrySchema,
  type SceneNodeWrite,
  sceneGraphSchema,
} from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { openStoryTools } from "../../../../tests/support/story-tools";
import type { ToolContext } from "../contracts/tool";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { dispatchDirectorAndAuthorInfoRelease } from "./ask-director";
import { applyDirectorAtomicEdits } from "./land-edits";

useShippedPrompts();
const story = openStoryTools();
afterAll(story.close);

let agents: AgentRuntimeInTest;
/** The lists of the director's own prompt, which so prove to be a good reply. */
let example: string;
beforeEach(async () => {
  agents = startAgentRuntime();
  story.plan(PLAN);
  // The `m` flag lets `^` and `$` match at line ends, and the lazy body stops at the first closing
  // fence, so each JSON block is taken singly. If the prompt had no such block, `example` would be
  // empty and the tests that reply with it would fail.
  example = (await loadAgentPrompt("director-agent")).system.match(/^```json\n[\s\S]*?\n```$/gm)?.join("\n\n") ?? "";
});
afterEach(() => {
  vi.restoreAllMocks();
  agents.close();
});

/**
 * `storyTime` doubles as the position in the chapter, so one number sets both. `more` is spread
 * last and may replace any field.
 */
const scene = (id: string, episodeId: string, storyTime: number, more: Partial<SceneNodeWrite> = {}) => ({
  id,
  episodeId,
  storyTime,
  presentationOrder: { chapter: 7, pos: storyTime },
  lineTags: ["line-1"],
  ...more,
});
/**
 * The author's entry. It has no `directive`, so one that appears in a result came from the reply,
 * while `reveal` and `notes` must come through unchanged.
 */
const planned = { id: "r1", sceneRef: "ep7-s2", reveal: ["船很旧"], notes: "作者写的" };
/**
 * `ep6-s1` lies outside the chapter under test, `ep7`, and shows whether other chapters are kept
 * out. There is no `emotion_curve` here, so a stored one must have been written during the test.
 */
const PLAN = {
  scene_graph: sceneGraphSchema.parse({
    nodes: [
      scene("ep6-s1", "ep6", 40),
      scene("ep7-s1", "ep7", 41, { title: "渡口", assetRefs: ["he-si"] }),
      scene("ep7-s2", "ep7", 42),
    ],
    lines: [{ id: "line-1", name: "密信", topology_role: "side" }],
  }),
  info_release_map: { entries: [planned], version: 1, updatedBy: "user" as const },
  promise_registry: promiseRegistrySchema.parse({
    promises: [{ id: "letter", title: "谁送的信", summary: "信没有落款" }],
    beats: [{ id: "b1", promiseId: "letter", sceneRef: "ep7-s2", kind: "payoff" }],
  }),
};
const CARDS = [{ id: "he-si", name: "贺四" }];
const OUTLINES = [
  { id: "ep7", index: 7, title: "对信", payoffs: ["谁送的信"] },
  { id: "ep6", index: 6 },
];

/**
 * `mode` acts twice: as the session's permission mode and, for `auto` alone, as the flag to store.
 * `suggest` and `readonly` therefore differ only in the session. `changes` replaces whole
 * artifacts of the run and leaves the stored story as it is.
 */
async function direct(reply: string | Error, mode: "auto" | "suggest" | "readonly", changes: object = {}) {
  agents.runtime.setSessionPermissionMode(agents.leader.id, mode);
  if (reply instanceof Error) agents.generate.mockRejectedValueOnce(reply);
  else agents.generate.mockResolvedValueOnce(says(reply));
  const artifacts: Record<string, unknown> = {
    ...assembleChapterChainArtifacts({ ...PLAN, asset_cards: CARDS }, "ep7"),
    ...changes,
  };
  // A shallow copy shows which keys were set or replaced. A change inside a nested object would go
  // unseen, because both copies share it.
  const before = { ...artifacts };
  const context: ToolContext = {
    sessionId: agents.leader.id,
    projectPath: story.projectDir,
    abort: new AbortController().signal,
    skillExecutor: agents.runtime,
  };
  const brief = { goal: "渡江", pov: "贺四", tone: "" };
  const isAuto = mode === "auto";
  const outcome = await dispatchDirectorAndAuthorInfoRelease("ep7", brief, artifacts, context, isAuto, OUTLINES);
  // The newest call, so a second `direct` in one test reads its own request. Without a call,
  // `request` is the text "undefined" and `tools` is empty.
  const [call] = agents.generate.mock.lastCall ?? [];
  return {
    outcome,
    artifacts,
    before,
    context,
    request: String(call?.messages.at(-1)?.content),
    tools: call?.tools?.map(({ id }) => id) ?? [],
  };
}

it("plans a chapter for the run at once, and leaves all that is stored to the author", async () => {
  const finding = { severity: "block", quote: "灯灭了", location: "末场", explanation: "没有人点过灯" };
  // The two findings differ only in severity. The request must hold a list with the blocking one
  // alone, since the expected JSON includes both brackets.
  const payload = { dimensions: [{ name: "连续性", findings: [finding, { ...finding, severity: "info" }] }] };
  await story.call("feedback_ledger_write", { episodeId: "ep6", artifactKey: "review.latest", payload });

  const { outcome, artifacts, request, tools } = await direct(example, "suggest");
  expect(request).toContain(JSON.stringify([{ dimension: "连续性", ...finding }]));
  // The scene stores only the card's id; the name comes from `CARDS`.
  expect(request).toContain('"title":"渡口","cast":[{"id":"he-si","name":"贺四"}]');
  // The brief also has a `goal` and a blank `tone`, yet this object holds `pov` alone.
  expect(request).toContain('{"pov":"贺四"}');
  expect(request).toContain('{"payoffs":["谁送的信"]}');
  // A promise is shown together with the kind of its beat, which is joined to it through
  // `promiseId`.
  expect(request).toContain('"title":"谁送的信","summary":"信没有落款","beatKind":"payoff"');
  expect(request).not.toContain("{{");
  expect(tools).not.toContain("info_release_map_update");

  // `toMatchObject` compares the length of arrays too: this asks for exactly one release entry,
  // one proposal and three scene graph actions, whatever the empty objects stand for.
  expect(outcome).toMatchObject({
    infoReleaseMap: { entries: [{ ...planned, directive: { mode: "sustain_unknown" } }] },
    emotionCurve: { unit: "scene", points: [{ refId: "ep7-s2" }] },
    landedFields: [],
    atomicEdits: { proposals: [{}], sceneGraphActions: [{ op: "add_scene" }, {}, {}], validation: { valid: true } },
    storyDecisionPatch: { type: "field_patch", field: "story_decisions" },
  });
  expect(artifacts).toMatchObject({
    info_release_map: outcome?.infoReleaseMap,
    emotion_curve: outcome?.emotionCurve,
    director_emotion_target: { emotionEnd: "替贺四捏一把汗" },
  });
  // A match on `PLAN` overlooks additional fields, so the curve, which `PLAN` lacks, needs the
  // check that follows.
  expect(story.stored()).toMatchObject(PLAN);
  expect(story.stored()?.emotion_curve).toBeUndefined();
});

it("stores its plans, decisions and edits where the author leaves them to the program", async () => {
  const { outcome, context, tools } = await direct(example, "auto");
  expect(tools).toContain("emotion_curve_update");
  expect(outcome?.landedFields).toEqual(["info_release_map", "emotion_curve"]);
  // No patch is handed back, because the decision is stored already, as the match on `novel` below
  // shows.
  expect(outcome?.storyDecisionPatch).toBeUndefined();
  const edits = outcome?.atomicEdits;
  // The dispatch only returns the scene edits; they reach the stored graph through this second
  // call.
  const { sceneGraphRefreshed } = edits ? await applyDirectorAtomicEdits(edits, true, context) : {};

  const stored = story.stored();
  expect(stored).toMatchObject({
    info_release_map: { entries: [{ ...planned, directive: { actions: ["plant"] } }] },
    emotion_curve: { points: [{ refId: "ep7-s2" }] },
    novel: { story_decisions: [{ id: "ep7-letter-sender", source: "director" }] },
  });
  // Without edits `sceneGraphRefreshed` would be undefined and this would fail, as `PLAN` has
  // stored a graph.
  expect(stored?.scene_graph).toEqual(sceneGraphRefreshed);
  // The director names no time: the new scene follows the one that it hangs on.
  expect(stored?.scene_graph?.nodes.at(-1)).toMatchObject({
    id: "ep7-bridge-ferry",
    episodeId: "ep7",
    storyTime: 41,
    lineTags: ["line-1"],
    presentationOrder: { chapter: 7, pos: 41 },
  });
});

const fenced = (value: object) => `\`\`\`json\n${JSON.stringify(value)}\n\`\`\``;
const directive = { mode: "reveal_first", actions: ["release"] };
const bridge = (from: string, to: string, id: string) => ({
  op: { op: "add_plot_bridge", between: { fromSceneId: from, toSceneId: to }, bridgeScene: { id } },
  rationale: "断了",
});

it("keeps only what belongs to the chapter or has a place in the story", async () => {
  // Of the four entries one survives: `ep6-s1` is in another chapter, `nowhere` is no scene, and
  // the second `ep7-s1` repeats the first. The first bridge ends at `ep7-new`, which only the
  // bridge after it creates, and is still kept; `ep7-lost` hangs on a scene that nobody creates.
  const reply = [
    { entries: ["ep6-s1", "ep7-s1", "ep7-s1", "nowhere"].map((sceneRef) => ({ sceneRef, directive })) },
    { emotionPoints: [{ refId: "ep6-s1" }] },
    {
      atomicEditProposals: [
        bridge("ep7-s1", "ep7-new", "ep7-other"),
        bridge("ep7-s1", "ep7-s2", "ep7-new"),
        bridge("ep7-s1", "nowhere", "ep7-lost"),
        // Merged into the older scene, it would move that one out of its chapter.
        bridge("ep7-s1", "ep7-s2", "ep6-s1"),
      ],
    },
  ];
  const { outcome } = await direct(reply.map(fenced).join("\n"), "suggest");
  // The author's entry stays first although the reply does not mention its scene. The added one
  // gets its id from the scene, as in `director:ep7-s1`.
  expect(outcome?.infoReleaseMap?.entries).toEqual([
    expect.objectContaining({ id: "r1" }),
    { id: "director:ep7-s1", sceneRef: "ep7-s1", episodeId: "ep7", directive },
  ]);
  // The only point belongs to `ep6`, so there is no curve at all, not an empty one.
  expect(outcome?.emotionCurve).toBeUndefined();
  const added = outcome?.atomicEdits?.sceneGraphActions.flatMap((action) =>
    action.op === "add_scene" ? action.scene : [],
  );
  expect(added?.map(({ id }) => id)).toEqual(["ep7-other", "ep7-new"]);
});

it("adds a foreshadowing to a registered promise, and leaves what the author wrote of that", async () => {
  const promise = { id: "p1", title: "玉佩", summary: "作者写的" };
  // The plant may hang on a scene of an earlier chapter: any scene in the graph is an anchor, not
  // just those of `ep7`.
  const foreshadow = (id: string) => ({
    op: {
      op: "add_foreshadow",
      promise: { id, title: "断剑", summary: "导演写的" },
      plantBeatSceneId: "ep6-s1",
      payoffBeatSceneId: "ep7-s2",
    },
    rationale: "兑现来得突然",
  });
  const reply = fenced({ atomicEditProposals: [foreshadow("p1"), foreshadow("p2")] });
  // This registry replaces the one from `PLAN` for the run, so `p1` counts as registered and `p2`
  // does not. Both bring the same title, but for `p1` only two beats may result; `p2` brings its
  // promise and a payoff beat.
  const { outcome } = await direct(reply, "suggest", { promise_registry: { promises: [promise], beats: [] } });
  expect(outcome?.atomicEdits?.promiseActions).toMatchObject([
    { type: "add_beat", beat: { promiseId: "p1", kind: "plant", sceneRef: "ep6-s1" } },
    { type: "add_beat", beat: { promiseId: "p1", kind: "payoff", sceneRef: "ep7-s2" } },
    { type: "add_promise", promise: { id: "p2", title: "断剑" } },
    { type: "add_beat", beat: { promiseId: "p2", kind: "payoff" } },
  ]);
});

const decision = { id: "d1", summary: "灯不再亮", reason: "夜要黑", risk: "太黑", status: "decided" as const };

it("tells what became of decisions that are not registered", async () => {
  const reply = fenced({ storyDecisions: [decision, { ...decision, id: "d2", status: "open" }] });
  const listed = "d1（decided）：灯不再亮；d2（open）：灯不再亮";
  // The reply plans nothing, yet the note alone is enough for an outcome. `toEqual` treats
  // undefined fields as absent, so the unplanned parts need no mention.
  expect((await direct(reply, "readonly")).outcome).toEqual({
    landedFields: [],
    decisionNote: `导演建议登记 2 条创作决策（readonly 档只呈现不落盘）：${listed}`,
  });
  // The document already knows one of them, of which the chapter's run was not told.
  const stored = { ...decision, alternatives: [], source: "user" as const, createdAt: "2026-01-01T00:00:00Z" };
  story.plan({ novel: { chapters: [], story_decisions: [stored] } });
  // A refused registration does not fail the dispatch; its reason arrives as a note.
  expect((await direct(reply, "auto")).outcome?.decisionNote).toMatch(
    /^导演创作决策登记未落盘：创作决策更新被守卫拒绝/,
  );
});

// Three replies that plan little or nothing: a failed call, prose without any list, and a lone
// emotion target. The last still counts as a plan, but the target goes only into the artifacts, so
// the outcome shows just an empty `landedFields`.
it("leaves the chapter as it was planned when no director answers", async () => {
  const failed = await direct(new Error("provider gone"), "auto");
  expect(failed.outcome).toBeUndefined();
  expect(failed.artifacts).toEqual(failed.before);
  expect((await direct("照原计划写", "auto")).outcome).toBeUndefined();
  expect((await direct(fenced({ emotionTarget: { emotion: "怕" } }), "auto")).outcome).toEqual({ landedFields: [] });
});

it("shows the director of a long story what concerns this chapter, and the newest decisions", async () => {
  const entries = Array.from({ length: 900 }, (_, at) => ({ id: `r${at}`, sceneRef: `s${at}`, notes: "很久以前" }));
  // Adding 1000 keeps every fraction at four digits, from `.1000Z` to `.1899Z`, so the times sort
  // correctly as text and `r899` is the newest.
  const decisions = entries.map(({ id }, at) => ({ ...decision, id, createdAt: `2026-01-01T00:00:00.${1000 + at}Z` }));
  const { request } = await direct("照原计划写", "suggest", {
    info_release_map: { entries: [...entries, planned] },
    story_decisions: decisions,
  });
  // The line breaks around the list prove that the chapter's own entry stands alone, without the
  // 900 others.
  expect(request).toContain(`\n[${JSON.stringify(planned)}]\n`);
  expect(request).toContain('"id":"r899"');
  // Entries and decisions share their ids, so this keeps `r100` out of both lists.
  expect(request).not.toContain('"id":"r100"');
  expect(request.length).toBeLessThan(25_000);
});
