/*
 * Runs the brief compiler node as a whole, with tools answered in memory, and checks both the
 * brief it returns and what it leaves in the run. The first test takes its inputs from a sample
 * project of forty chapters; the others write their artifacts by hand, and `e2` is compiled unless
 * a test passes another requirement. Each test sets its tool answers before it calls `compile`,
 * because the node asks for world states while it runs.
 */
import { assembleChapterChainArtifacts, type ChapterBrief } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { sampleDocument } from "../../../../../tests/support/sample-project";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { createBriefCompilerNode } from "./compile-brief";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/**
 * Shared by the scenes made here, so the tests that list plot points expect them in the order of
 * the node list.
 */
const presentationOrder = { chapter: 1, pos: 1 };
/**
 * Without spans the field is left out altogether, which is the case of a scene that stays in its
 * own chapter.
 */
const scene = (id: string, episodeId: string, storyTime: number, spans: string[] = []) => ({
  id,
  episodeId,
  storyTime,
  presentationOrder,
  lineTags: [],
  ...(spans.length > 0 && { presentationSpans: spans.map((span) => ({ episodeId: span, pos: 0 })) }),
});

async function compile(artifacts: Record<string, unknown>, requirement = "e2") {
  // The node writes its side results into this same `artifacts` object, so it is handed back
  // beside the brief. The empty scene graph is only a default that a test's own graph replaces.
  const run = { projectPath: "/novel", artifacts: { scene_graph: { nodes: [] }, ...artifacts } };
  const { stateKey, artifact } = await createBriefCompilerNode().run({
    requirement,
    run: run as unknown as RunSnapshot,
  });
  expect(stateKey).toBe("chapter_brief");
  return { brief: artifact as ChapterBrief, artifacts: run.artifacts as Record<string, unknown> };
}

test("compiles a chapter of a real project", async () => {
  answerTools({
    build_world_snapshot: ({ ats }) => {
      const subjects = [{ subjectId: "c1", state: { location: "渡口" }, issueCount: 0 }];
      // One snapshot for each time asked for and in the same order, since the compiler matches
      // snapshots to story times by position.
      return { ok: true, snapshots: (ats as number[]).map((at) => ({ at, subjects })) };
    },
  });
  const document = sampleDocument({ chapters: 40 });
  const episodeId = document.episode_outlines![5]!.id;
  const inputs = assembleChapterChainArtifacts(document, episodeId, { goal: "查明是谁送的信", pacing: "先慢后快" });
  const { brief, artifacts } = await compile({ ...inputs, asset_cards: document.asset_cards }, episodeId);

  expect(brief).toMatchObject({ goal: "查明是谁送的信", pacing: "先慢后快", readiness: "ready" });
  const sceneIds = document.scene_graph!.nodes.filter((node) => node.episodeId === episodeId).map(({ id }) => id);
  expect(brief.plotPoints?.map((point) => point.sceneId)).toEqual(sceneIds);
  // The tool gives the same state at each time, so only the first plot point spells it out and the
  // later ones carry the marker for "as in the scene before".
  const [first, ...others] = brief.plotPoints?.map(({ stateAtT }) => stateAtT) ?? [];
  expect(first).toMatchObject({ subjects: [{ subjectId: "c1", state: { location: "渡口" } }] });
  expect(new Set(others)).toEqual(new Set(["同上一场"]));
  expect(artifacts.compile_report).toMatchObject({ overloaded: false, total: expect.any(Number) });
});

test("tells which scenes reach into other chapters, and keeps one state for one story time", async () => {
  answerTools({
    build_world_snapshot: ({ ats }) => {
      const subjects = [{ subjectId: "贺四", state: {}, issueCount: 0 }];
      // Only story time 7 has anybody in it. At 8 the snapshot exists but is empty, and the scenes
      // there must end up without a state.
      return { ok: true, snapshots: (ats as number[]).map((at) => ({ at, subjects: at === 7 ? subjects : [] })) };
    },
  });
  const nodes = [
    scene("own", "e2", 7),
    scene("from", "e2", 7, ["e1", "e2"]),
    scene("on", "e2", 8, ["e2", "e3"]),
    scene("both", "e1", 8, ["e1", "e2", "e3"]),
    scene("lost", "e2", 8, ["e9"]),
    scene("other", "e3", 9),
  ];
  const episode_outlines = ["e1", "e2", "e3"].map((id, index) => ({ id, index, title: id }));
  const { brief } = await compile({ scene_graph: { nodes }, episode_outlines });
  // `both` belongs to `e1` and is listed because one of its spans lies in `e2`, while `other` has
  // no tie to `e2` and is missing. `lost` spans into `e9`, which no outline knows, and so counts
  // as staying inside the chapter.
  expect(brief.plotPoints?.map((point) => [point.sceneId, point.continuity, point.stateAtT !== undefined])).toEqual([
    ["own", "本章内", true],
    ["from", "从前章续入", true],
    ["on", "续到后章", false],
    ["both", "跨章场", false],
    ["lost", "本章内", false],
  ]);
  // Without outlines there is no order of chapters to tell earlier from later. The four scenes
  // with spans get no continuity, and only `own`, which has none, keeps its value.
  const { brief: unplaced } = await compile({ scene_graph: { nodes } });
  expect(unplaced.plotPoints?.map(({ continuity }) => continuity)).toEqual(["本章内", ...Array(4).fill(undefined)]);
});

test("carries the beats, secrets and changes that fall into the chapter", async () => {
  answerTools({});
  const promise = (id: string, status = "open") => ({ id, title: id, summary: "谁送的", status });
  const beat = (promiseId: string, episodeId: string, sceneRef: string) => ({
    promiseId,
    episodeId,
    sceneRef,
    kind: "plant",
  });
  const { brief } = await compile({
    chapter_brief_input: { episodeId: "e2", brief: { goal: "对信", readerKnows: "  ", mustHide: "老秦的身世" } },
    scene_graph: { nodes: [scene("s1", "e2", 1)] },
    promise_registry: {
      promises: [promise("信"), promise("剑", "abandoned"), promise("船")],
      // The scene decides where the episode does not.
      beats: [beat("信", "e9", "s1"), beat("剑", "e2", "s1"), beat("船", "e9", "s9"), beat("信", "e2", "s9")],
    },
    info_release_map: {
      entries: [
        { sceneRef: "s1", directive: { mode: "reveal_first", actions: ["release", "plant"], target: "送信人" } },
        {
          sceneRef: "s1",
          directive: { mode: "subjective_mislead", actions: ["withhold"], forbiddenMoves: ["名字", "住处"] },
        },
        { sceneRef: "s1", directive: { mode: "unknown", actions: ["release"] } },
        { sceneRef: "s9", directive: { mode: "sustain_unknown", actions: ["withhold"] } },
      ],
    },
    episode_outlines: [
      {
        id: "e2",
        index: 1,
        title: "渡口",
        character_progressions: [{ characterId: "c1", from: "躲", to: "问" }, { from: "" }],
      },
    ],
    growth_curve: [
      {
        character_id: "c1",
        start_state: "躲",
        turning_points: [
          { turning_point: "离家", linked_episode_ids: ["e1"] },
          { turning_point: "对信", linked_episode_ids: ["e2"] },
        ],
      },
    ],
    asset_cards: [{ id: "c1", type: "character", name: "贺四" }],
  });
  // The first beat counts through its scene `s1` although it names `e9`, the last through its
  // episode although `s9` is not in the chapter. 剑 is dropped as abandoned, and 船 matches by
  // neither.
  expect(brief.promiseTasks?.map((task) => [task.promiseId, task.sceneRef])).toEqual([
    ["信", "s1"],
    ["信", "s9"],
  ]);
  // The leader's `readerKnows` is blank and gives way to the compiled phrases, while the filled
  // `mustHide` replaces them, forbidden moves included. The turning point is the one linked to
  // `e2`, not the earlier one of `e1`.
  expect(brief).toMatchObject({
    readerKnows: "送信人 已向读者前置透露；释放：送信人",
    mustHide: "老秦的身世",
    hintOnly: "埋伏：送信人；引导误判：（未指定目标）",
    characterProgressions: [{ characterId: "c1", characterName: "贺四", from: "躲", to: "问", turningPoint: "对信" }],
  });
  // Of four entries, the one with the unknown mode fails its schema and the one for `s9` lies
  // outside the chapter.
  expect(brief.manipulationDirectives).toHaveLength(2);
});

test("the leader's emotion target goes first, with coordinates from one side only", async () => {
  answerTools({});
  const [low, high] = [
    { v: -0.5, a: 0, d: 0 },
    { v: 0.5, a: 0, d: 0 },
  ];
  const director_emotion_target = { emotion: "不安", steer: "先静后动", vad: low, vadEnd: high };
  const withTarget = (emotionTarget: object) => ({
    chapter_brief_input: { brief: { emotionTarget } },
    director_emotion_target,
  });
  // The blank `steer` falls back to the Director's. `vadEnd` stays away although the Director has
  // one, because the leader's `vad` decides where both coordinates come from.
  const { brief } = await compile(withTarget({ emotion: "好奇", steer: " ", vad: high }));
  expect(brief.emotionTarget).toEqual({ emotion: "好奇", steer: "先静后动", vad: high });
  // A leader's `vadEnd` without a `vad` does not count, so the Director's pair is taken whole.
  expect((await compile(withTarget({ vadEnd: low }))).brief.emotionTarget).toEqual(director_emotion_target);
  // A Director's target that fails its schema is treated as absent, and the brief still compiles.
  expect((await compile({ director_emotion_target: { emotion: 3 } })).brief).not.toHaveProperty("emotionTarget");
});

test("a plan that was sent back carries the hard faults, and no more than eight", async () => {
  answerTools({});
  const finding = (severity: string) => ({ severity, dimension: "writability", grounding: "goal", note: "太笼统" });
  // Eleven findings, ten of them hard, so the limit of eight is what cuts the list.
  const findings = [finding("soft"), ...Array.from({ length: 10 }, () => finding("hard"))];
  const { brief } = await compile({ plan_review: { verdict: "revise", findings } });
  expect(brief.recompileHints).toHaveLength(8);
  // The same findings yield no hints once the verdict is a pass.
  expect((await compile({ plan_review: { verdict: "pass", findings } })).brief).not.toHaveProperty("recompileHints");
});

test("refuses a brief with a field of the wrong kind and names it", async () => {
  answerTools({});
  const { brief, artifacts } = await compile({ chapter_brief_input: { episodeId: "e2", brief: { goal: 3 } } });
  // A rejected brief comes back as an error artifact under the usual key; the node does not throw.
  expect(brief).toEqual({
    error: true,
    nodeId: "brief-compiler-node",
    message: expect.stringMatching(/^brief schema reject: goal: /),
  });
  // The report is written only after the schema has accepted the brief.
  expect(artifacts).not.toHaveProperty("compile_report");
});

test("without an episode only what concerns the whole story is left", async () => {
  answerTools({});
  const decision = { summary: "谁是内应", reason: "结局", risk: "高", createdAt: "2031-01-01" };
  const story_decisions = [
    { ...decision, id: "d1" },
    { ...decision, id: "d2", relatedEpisodeId: "e2" },
    { ...decision, id: "d3", status: "decided" },
  ];
  const chapter = { scene_graph: { nodes: [scene("s1", "e2", 1)] }, settings_context: "世界", story_decisions };
  // The blank requirement means no episode. This input has no inner `brief`, so the whole record
  // is read as the leader's wishes, and its unknown field is gone after the schema.
  const { brief } = await compile({ ...chapter, chapter_brief_input: { goal: "对信", unknown: 1 } }, " ");
  // `d2` is tied to an episode and `d3` is already decided, which leaves `d1`. A goal and settings
  // alone do not make the chapter ready.
  expect(brief).toEqual({
    goal: "对信",
    plotPoints: [],
    promiseTasks: [],
    openDecisions: [{ id: "d1", summary: "谁是内应", risk: "高" }],
    readiness: "needs_chapter_brief",
  });
  // The requirement is trimmed to `e2`, which brings in the scene and the decision tied to that
  // episode.
  const { brief: scoped } = await compile({ ...chapter, chapter_brief_input: { goal: "对信" } }, " e2 ");
  expect(scoped).toMatchObject({ plotPoints: [{ sceneId: "s1" }], readiness: "ready" });
  expect(scoped.openDecisions?.map(({ id }) => id)).toEqual(["d1", "d2"]);
});
