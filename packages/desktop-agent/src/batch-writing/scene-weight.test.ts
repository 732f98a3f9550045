/*
 * Builds one project with deliberate gaps, then checks the signals made from it and the text the
 * leader reads. The same sources feed both steps, so an expected line can be traced back to the
 * records above it. A second test covers the commitments taken from a creative brief, damaged
 * entries included.
 */
import {
  emotionCurveSchema,
  episodeOutlinesSchema,
  infoReleaseMapSchema,
  promiseRegistrySchema,
  sceneGraphSchema,
  sceneWeightSignalSchema,
} from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import {
  assembleSceneWeightSignals,
  extractGenreCommitments,
  formatSignalDigest,
  type SignalSources,
} from "./scene-weight";

const presentationOrder = { chapter: 0, pos: 0 };
const promise = (id: string, more: object) => ({ id, title: `债${id}`, summary: "…", ...more });
/**
 * The loose ends matter: episode e9 has no outline, the scene "elsewhere" and the promise "lost"
 * do not exist, card-a has no changes, and the line "side" has no entry.
 */
const sources: SignalSources = {
  sceneGraph: sceneGraphSchema.parse({
    nodes: [
      {
        id: "s1",
        episodeId: "e5",
        storyTime: 3,
        presentationOrder,
        role: "core-anchor",
        lineTags: ["main", "side"],
        storyTimeLabel: "雨夜",
        pacingRole: "peak",
        assetRefs: ["card-a", "card-b"],
      },
      { id: "s2", episodeId: "e9", storyTime: 4, presentationOrder, outcomeType: "" },
      { id: "s3", episodeId: "e5", storyTime: 5, presentationOrder, storyTimeLabel: "次日", summary: "贺四没有上船" },
    ],
    edges: [
      { id: "1", from: "s2", to: "s1", type: "CAUSAL" },
      { id: "2", from: "s1", to: "elsewhere", type: "SUSPENSE" },
    ],
    lines: [{ id: "main", name: "主线", topology_role: "side" }],
  }),
  episodeOutlines: episodeOutlinesSchema.parse([
    { id: "e3", index: 3, title: "三" },
    {
      id: "e5",
      index: 5,
      title: "五",
      summary: "梗概",
      purpose: "目的",
      core_event: "事",
      hook: "钩",
      emotional_beats: ["惧"],
    },
    { id: "e6", index: 6, title: "六" },
  ]),
  promiseRegistry: promiseRegistrySchema.parse({
    promises: [
      promise("a", { deadlineEpisodeId: "e3" }),
      promise("b", { deadlineEpisodeId: "e6" }),
      promise("c", { deadlineEpisodeId: "e3", status: "fulfilled" }),
      promise("d", { deadlineEpisodeId: "e9" }),
    ],
    beats: [
      { id: "1", promiseId: "b", sceneRef: "s1", kind: "plant" },
      { id: "2", promiseId: "lost", sceneRef: "s1", kind: "payoff" },
    ],
  }),
  emotionCurve: emotionCurveSchema.parse({
    unit: "scene",
    points: [
      {
        refId: "s1",
        characters: [
          { characterId: "x", emotion: "惧" },
          { characterId: "y", emotion: "怒" },
        ],
      },
    ],
  }),
  infoReleaseMap: infoReleaseMapSchema.parse({
    entries: [
      { id: "1", sceneRef: "s1", reveal: ["门开了", "人走了"] },
      { id: "2", sceneRef: "s1", withhold: ["谁开的"] },
    ],
  }),
  worldStatePatchCounts: new Map([["card-b", 4]]),
};

it("tells plain facts of each scene, in records and in two lines", () => {
  // "gone" has no node and yields no signal, so four ids give three signals.
  const signals = assembleSceneWeightSignals(sources, ["s1", "gone", "s2", "s3"], { s1: "第05章" });
  const cardNames = new Map([["card-b", "贺四"]]);
  // Parsing must leave the signals as they are, which keeps them in step with the shared schema.
  expect(signals.map((signal) => sceneWeightSignalSchema.parse(signal))).toEqual(signals);
  // s1 has five filled outline fields and three details of its own. s3 shares that outline but has
  // only a time label, one short of the two needed. s2 has no outline to judge.
  expect(signals.map(({ outlineRichness }) => outlineRichness)).toEqual(["rich", "none", "sparse"]);
  // At episode index 5, promise a (due at 3) is due and b (due at 6) is not; c is fulfilled. For
  // s2, whose episode has no index, only d counts, because its deadline names that very episode.
  expect(signals.map((signal) => formatSignalDigest(signal, { ...sources, cardNames })).join("\n")).toBe(
    [
      "  · s1「雨夜」 episodeId=e5 chapterId=第05章 线=主线/side",
      "    锚点=core-anchor；因果边=2；张弛=peak；Promise节拍=plant:债b/payoff:lost；Promise到期=债a；情绪目标=-(2角色)；信息释放=2条[-]；world-state在场=贺四；大纲=rich",
      "  · s2「s2」 episodeId=e9（还没有章节）",
      "    因果边=1；Promise到期=债d；大纲=none",
      "  · s3「贺四没有上船」 episodeId=e5（还没有章节）",
      "    因果边=0；Promise到期=债a；大纲=sparse",
    ].join("\n"),
  );
  // The withheld count stands in the record alone; the digest does not print it.
  expect(signals[0]).toMatchObject({ infoRelease: { revealCount: 2, withholdCount: 1, modes: [] } });
});

// An entry with empty content and a bare string are dropped without spoiling the valid one beside
// them.
it("weighs them by the promises of the genre, passing over damaged ones", () => {
  const commitment = { type: "结局", content: "圆满" };
  expect(extractGenreCommitments({ commitments: [{ type: "结局", content: "" }, "圆满", commitment] })).toEqual([
    commitment,
  ]);
  expect(extractGenreCommitments(undefined)).toEqual([]);
});
