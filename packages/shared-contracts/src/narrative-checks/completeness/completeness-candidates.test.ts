/*
 * Checks the candidates from the stored sources to the finished object, then the promises on their
 * own, and last the schema for the model's answer. Small ledgers are built in which repeated tags,
 * unwritten episodes and stray beats would each spoil a count if they were not handled. The later
 * tests hand over damaged or absent sources and expect the rest to survive.
 */
import { expect, test } from "vitest";
import { sceneGraphSchema } from "../../scene-graph/scene-records";
import { type PromiseRegistry, promiseRegistrySchema } from "../../story-ledgers/promise-records";
import { bookPlaces } from "../../story-ledgers/promises-by-chapter";
import { computeCompletenessCandidates } from "./completeness-candidates";
import { completenessVerifyResultSchema } from "./completeness-verification";
import { collectPromiseCandidates } from "./promise-candidates";

/**
 * The notes stand in the order in which the sources are collected, because the test joins them and
 * compares the whole text.
 */
const MISSING = [
  "arc: growth_curve 缺（source-missing，L2 跳过该类）",
  "line: scene_graph 缺（source-missing，L2 跳过该类）",
  "emotion-arc: emotion_curve 与 emotion_verify_result 均缺（source-missing）",
  "promise: promise_registry 缺（source-missing，L2 跳过该类）",
  "theme: 无声明主题 + 无 themeMapping + 无 themeRef 线（source-missing）",
];

/**
 * Time and order are the same for all scenes, as the expected counts rest only on the episode and
 * the tags.
 */
const scene = (id: string, episodeId: string, lineTags: string[]) => ({
  id,
  episodeId,
  lineTags,
  storyTime: 0,
  presentationOrder: { chapter: 0, pos: 0 },
});
/**
 * With e1 and e2 written, main counts two scenes, although s1 carries its tag twice. The line dark
 * counts one, since s3 belongs to the unwritten e3. No role is given for main, so the "converging"
 * expected below is filled in by the schema.
 */
const sceneGraph = sceneGraphSchema.parse({
  lines: [
    { id: "main", name: "主线", mice_type: "人物", themeRef: "宽恕" },
    { id: "dark", name: "暗线", topology_role: "side", visibility: { status: "hidden-until", target: "s9" } },
  ],
  nodes: [scene("s1", "e1", ["main", "main"]), scene("s2", "e2", ["main", "dark"]), scene("s3", "e3", ["dark"])],
});

// The episode e5 is linked but not written, so it shows among the turning points' episodes and not
// among the curve's own, where the repeated e2 stays twice. The empty desire drops out. Three
// emotion points are counted, the null included, but only the mood with 释放 is a payoff. Beat b4
// belongs to p2, which the registry does not list, so p1 has no payoff and only its setback counts
// as an echo.
test("every long thread shows how the written chapters have served it", () => {
  const candidates = computeCompletenessCandidates({
    growthCurveRaw: {
      character_id: "c1",
      start_state: "懦弱",
      desire: "",
      need: "被原谅",
      turning_points: [
        { turning_point: "出走", linked_episode_ids: ["e1", "e5"] },
        { turning_point: "归来", linked_episode_ids: ["e1"] },
      ],
      linked_episode_ids: ["e2", "e5", "e2"],
    },
    sceneGraph,
    emotionCurve: { points: [{ sceneMood: "压抑后的释放" }, { sceneMood: "平静" }, null] },
    emotionVerifyResult: { flags: ["dtw_distance_high"] },
    promiseRegistry: promiseRegistrySchema.parse({
      promises: [{ id: "p1", title: "断剑", summary: "谁折断的" }],
      beats: [
        { id: "b1", promiseId: "p1", sceneRef: "s1", kind: "plant", episodeId: "e1" },
        { id: "b2", promiseId: "p1", sceneRef: "s1", kind: "plant" },
        { id: "b3", promiseId: "p1", sceneRef: "s2", kind: "setback" },
        { id: "b4", promiseId: "p2", sceneRef: "s2", kind: "payoff" },
      ],
    }),
    currentEpisodeId: "e2",
    writtenEpisodeIds: ["e1", "e2"],
    assetCards: [{ id: "c1", name: "贺四" }],
  });
  // A prompt shows the candidates as they are written out, so that the order of the members counts too.
  expect(JSON.stringify(candidates)).toBe(
    JSON.stringify({
      arc: [
        {
          character_id: "c1",
          name: "贺四",
          start_state: "懦弱",
          need: "被原谅",
          turningPointCount: 2,
          turningPointsTouchedWritten: 1,
          turningPointEpisodeIds: ["e1", "e5"],
          regressionCount: 0,
          linkedEpisodeIds: ["e2", "e2"],
        },
      ],
      line: [
        {
          id: "main",
          name: "主线",
          topology_role: "converging",
          mice_type: "人物",
          outcomeTypeAnnotated: true,
          hasThemeRef: true,
          hasWorldEventRef: false,
          sceneCountInWrittenEpisodes: 2,
          visibilityStatus: "open",
        },
        {
          id: "dark",
          name: "暗线",
          topology_role: "side",
          outcomeTypeAnnotated: false,
          hasThemeRef: false,
          hasWorldEventRef: false,
          sceneCountInWrittenEpisodes: 1,
          visibilityStatus: "hidden-until",
          visibilityTarget: "s9",
        },
      ],
      emotionArc: {
        emotionVerifyFlags: ["dtw_distance_high"],
        targetPointCount: 3,
        targetPayoffPointCount: 1,
        emotionVerifyDegraded: false,
      },
      promise: [
        {
          id: "p1",
          title: "断剑",
          summary: "谁折断的",
          derivedStatus: "open",
          autoFulfill: true,
          plantEpisodeIds: ["e1"],
          payoffBeatCount: 0,
          echoedBeatCount: 1,
          deadlinePassed: false,
        },
      ],
      theme: {
        declaredThemes: [],
        themeMappings: [],
        linesAnchoringTheme: [{ lineId: "main", lineName: "主线", themeRef: "宽恕" }],
      },
      currentEpisodeId: "e2",
      writtenEpisodeIds: ["e1", "e2"],
      degraded: false,
      degradationNote: "",
    }),
  );
});

// The deadline is always e3. At e5 it has passed, at e3 it has not, and e9 has no place in the
// book to compare with. A payoff in e7 does not settle the promise at e5, whereas one in e3 does.
// A promise first planted in e7 is not owed yet. An empty list here demands that there be no
// candidate, as toMatchObject also compares the length of arrays.
test.each([
  ["open and its episode is over", "e5", [], [{ deadlinePassed: true }]],
  ["due in this very chapter", "e3", [], [{ deadlinePassed: false }]],
  ["due in a chapter that nobody planned", "e9", [], [{ deadlinePassed: false }]],
  [
    "to be paid off later",
    "e5",
    [
      { kind: "payoff", episodeId: "e7" },
      { kind: "plant", episodeId: "e3" },
    ],
    [{ id: "p1" }],
  ],
  ["paid off in time", "e5", [{ kind: "payoff", episodeId: "e3" }], []],
  ["to be planted later", "e5", [{ kind: "plant", episodeId: "e7" }], []],
])("a promise that is %s", (_, currentEpisodeId, beats, candidates) => {
  // The kind serves as the beat's id, which works as long as no row uses the same kind twice.
  const registry = promiseRegistrySchema.parse({
    promises: [{ id: "p1", title: "断剑", summary: "谁折断的", deadlineEpisodeId: "e3" }],
    beats: beats.map((beat) => ({ id: beat.kind, promiseId: "p1", sceneRef: "s1", ...beat })),
  });
  // The indexes leave gaps, so that only their order can decide what is earlier or later.
  const places = bookPlaces([3, 5, 7].map((index) => ({ id: `e${index}`, index })));
  expect(collectPromiseCandidates(registry, currentEpisodeId, places)).toMatchObject(candidates);
});

// The registry bypasses its schema through the cast, so the null entries and the promise without
// an id really reach the collector. The advance of p1 must still be counted.
test("a damaged promise hides no other", () => {
  const promises = [null, { title: "没有编号" }, { id: "p1", title: "断剑", status: "open" }];
  const stored = { promises, beats: [null, { id: "b1", promiseId: "p1", kind: "advance" }] };
  const candidates = collectPromiseCandidates(stored as unknown as PromiseRegistry, "e1", bookPlaces([]));
  expect(candidates).toMatchObject([{ id: "p1", echoedBeatCount: 1 }]);
});

// With no input nothing throws, so the note holds just the five messages about absent sources.
test("missing sources are named, and a damaged one costs only its own threads", () => {
  expect(computeCompletenessCandidates({})).toEqual({
    arc: [],
    line: [],
    emotionArc: null,
    promise: [],
    theme: null,
    writtenEpisodeIds: [],
    degraded: true,
    degradationNote: MISSING.join("; "),
  });
  // A file edited by hand may hold anything.
  const damaged = JSON.parse('{"lines":[null],"nodes":[]}');
  // The null line makes both the line and the theme collector throw. The empty curve list and the
  // empty emotion curve count as present sources, so neither gets a note.
  const candidates = computeCompletenessCandidates({ sceneGraph: damaged, growthCurveRaw: [], emotionCurve: {} });
  expect(candidates.line).toEqual([]);
  expect(candidates.emotionArc).toMatchObject({ targetPointCount: 0 });
  // The anchor at the start proves that no arc note comes before. The theme is noted twice, once
  // for the failure and once because nothing was collected. The line has only its failure, as a
  // graph was given.
  expect(candidates.degradationNote).toMatch(
    /^line: scene_graph 汇编异常（.+）; promise: .*; theme: 汇编异常（.+）; theme: 无/,
  );
});

// The finding is complete, so each refusal below comes from the one field that was changed.
test("a model's finding without its grounds refuses the whole answer", () => {
  const finding = {
    category: "arc",
    verdict: "missing",
    entityId: "c1",
    entityLabel: "李玄",
    quote: "他没有回头",
    location: "第三段",
    explanation: "归来没有铺垫",
    suggestedFix: "先写一次犹豫",
  };
  const accepts = (findings: unknown) => completenessVerifyResultSchema.safeParse({ findings, summary: "" }).success;
  expect(accepts([finding])).toBe(true);
  // A sound finding stands beside the faulty one, which shows that the array is refused as a whole
  // and not thinned out.
  expect(accepts([finding, { ...finding, quote: "" }])).toBe(false);
  expect(accepts([{ ...finding, category: "pacing" }])).toBe(false);
});
