/*
 * Checks who belongs to a chapter's cast and how much is told of each person. The first test gives
 * every card a different link to the chapter, or none, and expects a fixed order. The other two
 * let a hero's knowledge outgrow the limit and look at which facts survive, how many are reported
 * as left out, and how references read for the writer.
 */
import { applyPatches, type WorldPatch, type WorldStateSnapshot } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { castStates, statesForWriter } from "./cast-states";
import { chapterCast } from "./chapter-cast";

const card = (id: string, name: string, aliases: string[] = []) => ({
  id,
  name,
  type: "character",
  basics: { aliases },
});

test("knows whom the plan names, then whom its texts speak of", () => {
  // "gone" has no card and must drop out. The summary names 祝掌柜 by an alias only.
  const scene = { id: "s1", episodeId: "e2", assetRefs: ["scene", "gone"], summary: "小满找上门来", lineTags: [] };
  // Title and summary hold no name, so a debt can bring somebody in through the related id alone.
  const debt = (id: string, related: string) => ({ id, title: id, summary: "", related_asset_ids: [related] });
  const artifacts = {
    asset_cards: [
      ...[card("spoken", "祝掌柜", ["小满"]), card("goal", "贺四"), card("stranger", "路人"), card("scene", "宋闻")],
      ...[card("grows", "阿蛮"), card("owed", "老秦"), card("later", "柳三娘")],
    ],
    scene_graph: { nodes: [scene] },
    episode_outlines: [{ id: "e2", index: 1, character_progressions: [{ characterId: "grows" }] }],
    promise_registry: {
      promises: [debt("p1", "owed"), debt("p2", "later")],
      beats: [
        { promiseId: "p1", sceneRef: "s1", kind: "advance" },
        { promiseId: "p2", sceneRef: "s9", kind: "plant" },
      ],
    },
  };
  // "later" is missing because the only beat of its promise lies in the scene "s9", outside this
  // chapter. "goal" is named twice but listed once, and stands before "spoken" although its card
  // comes later.
  expect(chapterCast(artifacts, "e2", { goal: "贺四和贺四的影子" })).toEqual([
    ...["scene", "grows", "owed", "goal", "spoken"],
  ]);
});

test("tells of a long life what touches the others, then what is newest", () => {
  const learn = (fact: string, value: string, storyTime: number): WorldPatch => ({
    id: "",
    sliceId: "",
    subjectId: "hero",
    op: "replace",
    axis: "cognitive",
    source: "derived",
    path: `/knows/${fact}`,
    value,
    storyTime,
  });
  // Only the fact f1 names another person, and it is nearly the oldest, so age alone would drop
  // it.
  const patches = Array.from({ length: 40 }, (_, at) => learn(`f${at}`, at === 1 ? "老秦卖过假灯" : "旧事", at));
  // What is heard again is news.
  const { state } = applyPatches({}, [...patches, learn("f2", "又听说一回", 50)]);
  const snapshot: WorldStateSnapshot = {
    subjects: [
      { subjectId: "hero", state: { ...state, hp: 3, lamp: "subject://old-qin" }, issueCount: 0 },
      { subjectId: "old-qin", state: { at: "渡口" }, issueCount: 0 },
    ],
  };
  const states = castStates(snapshot, [card("old-qin", "老秦")], "");
  const [hero, oldMan] = states.subjects;
  // 20 of 40 facts stay: f1 for its mention of 老秦, the 18 from f22 to f39 for being new, and f2,
  // which moved to the end when it was heard again at time 50.
  expect(Object.keys(hero?.state.knows ?? {})).toEqual([
    "f1",
    ...Array.from({ length: 18 }, (_, at) => `f${at + 22}`),
    "f2",
  ]);
  // `hp` and `lamp` are single values and do not count among the 20 left out.
  expect(hero?.state).toMatchObject({ hp: 3, lamp: "subject://老秦", 未列出的项数: 20 });
  expect(oldMan).toEqual({ subjectId: "old-qin", name: "老秦", state: { at: "渡口" } });

  const told = statesForWriter(states, ["第7章", "第2章"]);
  expect(told.subjects[0]?.state).toMatchObject({ hp: 3, lamp: "老秦" });
  expect(told.留意).toMatch(/^第7章、第2章改写过/);
  expect(statesForWriter(states, [])).not.toHaveProperty("留意");
});

test("tells what the chapter is about, however long ago it happened, and loses no wound among the facts", () => {
  // Every one of these facts names 老秦, so a mention of the cast cannot decide between them.
  const knows = Object.fromEntries(Array.from({ length: 2_000 }, (_, at) => [`f${at}`, `老秦在渡口说起第${at}件旧事`]));
  const state = {
    belongings: { 铜胆灯: "埋在银杏树下", 船票: "过期了" },
    knows: { 灯的下落: "银杏树底下埋着灯", ...knows },
    condition: { 左手: "刀伤没有好" },
  };
  const subjects = [{ subjectId: "hero", state, issueCount: 0 }];
  const [hero] = castStates({ subjects }, [card("old-qin", "老秦")], "老秦带他们回银杏树下取灯").subjects;
  // The lamp's hiding place is the oldest fact but touches the plan. 船票 and the wound touch
  // neither plan nor cast, yet their small groups survive whole. The entries are 2 belongings,
  // 2,001 facts and 1 condition, 2,004 in all, of which 20 stay.
  expect(hero?.state).toMatchObject({
    belongings: state.belongings,
    knows: { 灯的下落: "银杏树底下埋着灯", f1999: knows.f1999 },
    condition: state.condition,
    未列出的项数: 2_004 - 20,
  });
});
