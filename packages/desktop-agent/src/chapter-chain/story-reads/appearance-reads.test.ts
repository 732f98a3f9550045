/*
 * Checks how long people and things have been away from the story, and what is still told when a
 * tool gives no answer. The tests script tool replies by name and run the real readers on them, so
 * batching, dating, filtering and ranking are covered together. The first test calls the gap
 * reader directly; the others reach it through the ammo reader, which adds chapter counts and
 * stalled arcs.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { mentionRow } from "../../../../../tests/support/mention-row";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import { logger } from "../../runs/logger";
import { fetchAppearanceGapStatsViaTools } from "./appearance-reads";
import { fetchAmmoViaTools } from "./research-ammo";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/**
 * 断剑 has no row in the ledger, so it can enter the stats through this patch alone, dated 7.
 */
const patch = { subjectId: "断剑", path: "/holder", op: "replace", axis: "physical", source: "derived", storyTime: 7 };
const worldState = () => ({ ok: true, slices: [{ patches: [patch] }] });

test("dates each appearance by its chapter, with 50 chapters asked for at once", async () => {
  const episodes = Array.from({ length: 120 }, (_, at) => at + 1);
  // The last row has nothing but an entryId: it is dropped on its own and adds no degraded reason.
  const rows = [
    ...episodes.map((episode) => mentionRow("贺四", episode)),
    mentionRow("柳三娘", 30),
    { entryId: "残缺" },
  ];
  const calls = answerTools({
    query_mentions: () => ({ ok: true, rows }),
    // With no end given, a chapter is dated by its start, so e30 stands at 30.
    query_chapter_summary: ({ episodeIds }) => {
      const summaries = (episodeIds as string[]).map((episodeId) => {
        const storyTime = Number(episodeId.slice(1));
        return { episodeId, summary: { storyTimeStart: storyTime }, storyTimeEnd: null };
      });
      return { ok: true, summaries };
    },
    query_world_slice: worldState,
  });
  const { stats, degradedReasons } = await fetchAppearanceGapStatsViaTools("/novel", 121, { minGap: 2 });
  // 121 - 7 = 114 and 121 - 30 = 91. 贺四 was seen in chapter 120, and a gap of 1 is below minGap 2.
  expect(stats.map(({ entryId, basis, storyTimeGap }) => [entryId, basis, storyTimeGap])).toEqual([
    ["断剑", "patches", 114],
    ["柳三娘", "mention", 91],
  ]);
  expect(degradedReasons).toEqual([]);
  const assetCards = [{ id: "断剑", type: "location" }, { id: "柳三娘" }];
  // With room for one, 断剑 loses despite its longer gap: a location weighs 0, 柳三娘 91 × 1 chapter.
  const { stats: missed } = await fetchAppearanceGapStatsViaTools("/novel", 121, { minGap: 2, cap: 1, assetCards });
  expect(missed.map(({ entryId }) => entryId)).toEqual(["柳三娘"]);
  const asked = calls.filter(({ id }) => id === "query_chapter_summary");
  // The second fetch asks for the chapters again, so only the first three calls are compared.
  expect(asked.slice(0, 3).map(({ parameters }) => (parameters.episodeIds as string[]).length)).toEqual([50, 50, 20]);
});

test("counts for how many chapters the reader has missed somebody", async () => {
  // The fourth chapter looks back to the first day; the sixth is being written, the eighth has been written before it.
  const days = [1, 2, 3, 1, 5, 6, 7, 8];
  // Indexes start at 0: e6 has index 5, and only rows from indexes 0 to 4 count.
  const episodeOutlines = days.map((_, index) => ({ id: `e${index + 1}`, index }));
  const presentationOrder = { chapter: 6, pos: 1 };
  const sceneGraph = { nodes: [{ id: "s1", episodeId: "e6", storyTime: 6, lineTags: [], presentationOrder }] };
  const rows = [mentionRow("贺四", 2), mentionRow("贺四", 4), mentionRow("柳三娘", 3), mentionRow("柳三娘", 8)];
  answerTools({
    // 阿青 was in the chapter directly before and is not missed; 老秦 appears only in a later one.
    query_mentions: () => ({ ok: true, rows: [...rows, mentionRow("阿青", 5), mentionRow("老秦", 7)] }),
    query_chapter_summary: ({ episodeIds }) => {
      const timeOf = (id: string) => days[Number(id.slice(1)) - 1];
      return {
        ok: true,
        summaries: (episodeIds as string[]).map((id) => ({ episodeId: id, storyTimeEnd: timeOf(id) })),
      };
    },
    query_world_slice: () => ({ ok: true, slices: [] }),
    query_arc: () => ({ ok: true, beats: [] }),
  });
  const { intervals } = await fetchAmmoViaTools("/novel", { sceneGraph, episodeOutlines, episodeId: "e6" });
  // By story time 贺四 was last there on day 2, in e2, but the reader met him again in e4: index 5 -
  // 3 = 2 chapters away.
  expect(intervals.map(({ entryId, lastChapter, chaptersAway }) => [entryId, lastChapter, chaptersAway])).toEqual([
    ["贺四", "第4章", 2],
    ["柳三娘", "第3章", 3],
  ]);
});

test("names what could not be had and tells the rest", async () => {
  const beat = { id: "b1", arcRef: "line-a", arcKind: "line", action: "advance", episodeId: "e1", episodeIndex: 1 };
  const presentationOrder = { chapter: 1, pos: 1 };
  const sceneGraph = { nodes: [{ id: "s1", episodeId: "e20", storyTime: 9, lineTags: [], presentationOrder }] };
  const chapter = { sceneGraph, episodeOutlines: [{ id: "e20", index: 20 }], episodeId: "e20" };
  answerTools({ query_world_slice: worldState, query_arc: () => ({ ok: true, beats: [beat, {}] }) });
  // Without the ledger the patch still gives 9 - 7 = 2, and the one valid beat gives 20 - 1 = 19.
  expect(await fetchAmmoViaTools("/novel", chapter)).toMatchObject({
    intervals: [{ entryId: "断剑", storyTimeGap: 2 }],
    stagnantArcs: [{ arcRef: "line-a", chaptersSinceLastBeat: 19 }],
    degradedReasons: ["出场账查询不可用（退世界状态口径）"],
  });
  // Without an opening time the gap reader is not called, so no ledger reason appears.
  answerTools({});
  expect(await fetchAmmoViaTools("/novel", { episodeId: "e20" })).toEqual({
    intervals: [],
    stagnantArcs: [],
    degradedReasons: ["本章开场 storyTime 无法解析（scene_graph 缺或本章无场）", "弧节拍查询不可用"],
  });
});
