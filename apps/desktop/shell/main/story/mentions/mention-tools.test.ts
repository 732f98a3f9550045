/*
 * Exercises the mention tools and the stores beneath them through one set of ledgers that is
 * opened before each test and closed after it, so no row carries over. A test usually lays down a
 * plan with episodes, chapters and cards, then tells world changes, materializes chapter summaries
 * and records mentions, and at last queries the result as text and as metadata. The order matters:
 * without a plan there are no cards to match against, and the gap view needs told story times
 * before it has an anchor. Some tests write rows straight into the store to get states that
 * recording would take long to build.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import type { MergedMentionRow } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ChapterLedgers, openChapterLedgers } from "../../../../../../tests/support/chapter-ledgers";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createGoneChaptersNotice } from "./chapter-rewritten";

let ledgers: ChapterLedgers;

beforeEach(async () => {
  ledgers = await openChapterLedgers();
});
afterEach(() => ledgers.close());

const card = (id: string, name: string, aliases: string[] = []) => ({
  id,
  type: "character",
  name,
  basics: { aliases },
});
/**
 * Episodes and chapters carry different ids and share only their position: e1 has index 1 and ch-1
 * has sort_order 1. The tests on rewritten chapters rely on that pairing to get from a chapter to
 * its episode.
 */
const EPISODES = [0, 1, 2].map((index) => ({ id: `e${index}`, index, title: `第${index}章`, summary: "" }));
const CHAPTERS = [0, 1, 2].map((index) => ({ id: `ch-${index}`, title: "章", sort_order: index, sections: [] }));
/**
 * The extra fields are spread last, so a test replaces a whole top-level field and does not merge
 * into it. A test that passes its own episode_outlines keeps the four cards.
 */
const plan = (more: object = {}) =>
  ledgers.plan({
    episode_outlines: EPISODES,
    novel: { chapters: CHAPTERS },
    asset_cards: [card("c-lin", "林晚", ["阿晚"]), card("c-su", "苏青"), card("c-he", "贺四"), card("c-an", "安娜")],
    ...more,
  });
/**
 * The draft is empty unless a test gives one, so by default no name is found in the text and a row
 * can come only from the declaration, the plan or the world state.
 */
const record = (episodeId: string, more: object = {}) =>
  ledgers.call("record_episode_mentions", { episodeId, draftText: "", ...more });
const query = (params: object, more?: { sessionId?: string }) => ledgers.call("query_mentions", params, more);
/**
 * The defaults describe a character whom only the writer has declared: present and declared, with
 * every mechanical channel at zero. Tests override just the field they are about.
 */
const row = (entryId: string, more: Partial<MergedMentionRow> = {}): MergedMentionRow => ({
  entryId,
  presence: "present",
  declared: 1,
  presenceShot: 0,
  coarseHit: 0,
  planLinked: 0,
  coarseCount: 0,
  stateChanged: 0,
  source: "full",
  ...more,
});

// Each of the three cards gets its row by another way. c-lin is found twice in the text, once by
// the alias 阿晚 and once by the name 林晚; c-su is only planned; c-he comes from the world state and
// from the declaration of 小四 as belonging to 贺四. The planned id "gone" has no card and leaves no
// row, and neither does 船夫, who turns up among the signals instead.
it("holds what text, plan, world state and writer tell of a chapter's cast", async () => {
  plan();
  const ofCard = (id: string, sourceCardId?: string) => ({ id, type: "character", sourceCardId });
  ledgers.tell(
    "e1",
    5,
    [{ subjectId: "贺", path: "/presence_scene" }, { subjectId: "c-an" }],
    [
      ofCard("贺", "c-he"),
      // Only the card that a subject names counts, not an equal id.
      ofCard("c-an"),
    ],
  );
  await ledgers.call("materialize_chapter_summary", { episodeId: "e1" });
  const reply = await record("e1", {
    draftText: "阿晚在桥上等林晚的信。",
    plannedAssetRefs: ["c-su", "gone"],
    declaration: {
      synopsis: " 阿晚等信 ",
      present: [{ name: "林晚" }, { name: "船夫" }],
      mentioned: [{ name: "小四", belongsTo: "贺四" }],
    },
  });
  expect(reply).toMatchObject({
    title: "record_episode_mentions: e1",
    output: "已登记 e1 出场账 3 条（含写手申报；梗概已写入章摘要）。",
    metadata: {
      ok: true,
      rowCount: 3,
      signalCounts: { hard_miss: 1, plan_deviation: 1, new_face: 1, alias_suggestion: 1 },
      synopsis: "applied",
      degradedReasons: [],
    },
  });

  expect((await query({})).output.split("\n")).toEqual([
    "## 出场账：全部账行（3 条）",
    "- e1（第 1 章） · c-he · 登场（申报、在场记录、状态变化） · 含写手申报",
    "- e1（第 1 章） · c-lin · 登场（申报、明写名 2 次） · 含写手申报",
    "- e1（第 1 章） · c-su · 被提及（计划登场） · 含写手申报",
  ]);
  // The signals view takes no filter, so asking for e9, which was never recorded, still lists what
  // e1 has.
  expect((await query({ view: "signals", episode_id: "e9" })).output.split("\n")).toEqual([
    "## 申报对拍信号（最近 1 章内有记录的章）",
    expect.stringContaining("[e1] c-he"),
    expect.stringContaining("[e1] c-su"),
    expect.stringContaining("「船夫」"),
    expect.stringContaining("「小四」"),
    expect.stringContaining("机械对拍事实"),
  ]);

  // Recording again replaces the rows of the episode. The new text names only 苏青, which gives one
  // row, and c-he keeps one because the world state still places that card in e1: two rows in all.
  // c-lin is gone, and without a declaration there is nothing left to disagree with.
  expect((await record("e1", { draftText: "苏青走了。" })).output).toBe(
    "已登记 e1 出场账 2 条（保守账（无申报）；无申报，梗概不写入）。",
  );
  const { output, metadata } = await query({ entry_id: "c-su", episode_id: "e1", presence: "mentioned" });
  expect(output).toBe(
    "## 出场账：c-su @ e1（1 条）\n- e1（第 1 章） · c-su · 被提及（明写名 1 次） · 保守账（无申报）",
  );
  expect(metadata).toMatchObject({ count: 1, entryId: "c-su", episodeId: "e1", presence: "mentioned" });
  expect((await query({ entry_id: "c-lin" })).output).toContain("没有匹配的记录（c-lin）");
  expect((await query({ view: "signals" })).output).toContain("全部对得上");
});

// No plan is laid down here, so there is no document to take cards from. Recording must then stop
// before it writes: replacing the rows with an empty list would erase the row of c-lin that is
// already there.
it("leaves the ledger alone while the cards cannot be read", async () => {
  ledgers.mentionStore.upsertEpisodeMentions(ledgers.projectId, "e1", [row("c-lin")], []);
  const declaration = { synopsis: "雨停了", present: [], mentioned: [] };
  expect((await record("e1", { declaration })).metadata).toMatchObject({
    ok: true,
    rowCount: 0,
    synopsis: "no_declaration",
    degradedReasons: ["asset_cards_unavailable"],
  });
  expect((await query({})).metadata).toMatchObject({ count: 1, rows: [{ entryId: "c-lin", declared: 1 }] });
});

it("trusts no declaration of a text that was rewritten", async () => {
  plan();
  const declaration = { synopsis: "雨停了", present: [{ name: "林晚" }], mentioned: [] };
  await record("e0", { declaration });
  await record("e1", { declaration });
  // Only the first of these three calls may change anything. ch-1 stands at position 1 and so
  // leads to e1, while 草稿 is no chapter of the plan and /elsewhere is not the folder of this
  // project. That e0 stays "full" proves that the last call was ignored.
  await ledgers.degradeMentions(ledgers.folder, "ch-1");
  await ledgers.degradeMentions(ledgers.folder, "草稿");
  await ledgers.degradeMentions("/elsewhere", "ch-0");
  const { rows } = (await query({})).metadata ?? {};
  expect(rows).toMatchObject([
    { episodeId: "e0", declared: 1, source: "full" },
    { episodeId: "e1", declared: 0, source: "conservative", presence: "present" },
  ]);
  // Degrading also takes the episode out of the signals, since they compare a text with a
  // declaration that no longer counts. e0 remains with an empty list, which means recorded and in
  // agreement.
  expect((await query({ view: "signals" })).metadata?.episodes).toEqual([{ episodeId: "e0", signals: [] }]);
  // Degrading a second time is allowed and reports the row again. An episode without rows or
  // synopsis, such as e2, answers with zero and false and does not fail.
  expect((await ledgers.call("degrade_episode_mentions", { episodeId: "e1" })).output).toBe(
    "已将 e1 出场账降为保守档（1 行；申报通道清位，机械通道保留）；章梗概已标注可能过时。",
  );
  expect((await ledgers.call("degrade_episode_mentions", { episodeId: "e2" })).metadata).toMatchObject({
    changedRows: 0,
    synopsisMarked: false,
  });

  // Two chapters in one place: which of them the episode is cannot be told.
  plan({ novel: { chapters: [...CHAPTERS, { id: "ch-x", title: "章", sort_order: 0, sections: [] }] } });
  // ch-0 and ch-x both have sort_order 0, so no episode is picked and e0 keeps its declaration.
  await ledgers.degradeMentions(ledgers.folder, "ch-0");
  expect((await query({ episode_id: "e0" })).metadata?.rows).toMatchObject([{ source: "full" }]);
});

it("says of chapters that an earlier version lacks that they are from a former text", async () => {
  plan();
  // Both episodes get a summary, but only ch-0 has a file on disk. The notice must therefore mark
  // e1 and leave e0 as it is.
  mkdirSync(join(ledgers.folder, "chapters"));
  writeFileSync(join(ledgers.folder, "chapters", "ch-0.md"), "林晚点了灯。");
  for (const at of [0, 1]) {
    ledgers.tell(`e${at}`, at, [{}]);
    await ledgers.call("materialize_chapter_summary", { episodeId: `e${at}` });
  }
  await createGoneChaptersNotice({ ...ledgers, log: createRecordedLog().log })(ledgers.folder);
  expect([...ledgers.worldStore.listSummaryStates(ledgers.projectId)]).toEqual([
    ["e0", { isOutdated: false }],
    ["e1", { isOutdated: true }],
  ]);
});

it("counts a chapter as unread that another program has rewritten, whenever that was", async () => {
  plan();
  const { folder, projectId, storyIndex } = ledgers;
  const chapters = [0, 1, 2].map((at) => join(folder, "chapters", `ch-${at}.md`));
  mkdirSync(join(folder, "chapters"));
  for (const file of chapters) writeFileSync(file, "林晚点了灯。");
  // This first pass takes in the texts that the summaries below belong to. The second pass, after
  // the rewrites, is the one that has to notice the difference.
  await storyIndex.rebuildChapterChunks(projectId, folder);
  for (const at of [0, 1, 2]) {
    ledgers.tell(`e${at}`, at, [{}]);
    await ledgers.call("materialize_chapter_summary", { episodeId: `e${at}` });
  }
  // A plain write stands for another program: nothing announces it, so only the next rebuild can
  // find it. e2 is not touched at all and shows that a rebuild alone marks nothing.
  writeFileSync(chapters[0]!, "苏青点了灯。");
  // Its writer tells by itself, unless the ledgers know the text already.
  atomicWriteFileSync(chapters[1]!, "苏青点了灯。");
  await storyIndex.rebuildChapterChunks(projectId, folder);
  const states = [...ledgers.worldStore.listSummaryStates(projectId)].map(([id, { isOutdated }]) => [id, isOutdated]);
  expect(Object.fromEntries(states)).toEqual({ e0: true, e1: false, e2: false });
});

it("finds whom the story has forgotten, by their chapters or else by their last change", async () => {
  plan();
  // Before any story time is told there is no present moment to measure a gap from, so the view
  // declines and gives a reason instead of an empty list.
  expect((await query({ view: "gap_stats" })).metadata).toMatchObject({ ok: false, reason: "no_anchor" });
  for (const [episodeId, storyTime] of [
    ["e0", 10],
    ["e1", 20],
    ["e2", 30],
  ] as const) {
    ledgers.tell(episodeId, storyTime, [{ subjectId: "c-lin" }], [{ id: "c-lin", type: "character" }]);
    await ledgers.call("materialize_chapter_summary", { episodeId });
  }
  const { mentionStore, projectId } = ledgers;
  ledgers.tell("e0", 10, [{ subjectId: "c-he" }, { subjectId: "c-lin" }], [{ id: "c-he", type: "character" }]);
  // e0 has just been told two more changes, so the summaries are materialized once more before the
  // gaps are asked for.
  for (const episodeId of ["e0", "e1", "e2"]) await ledgers.call("materialize_chapter_summary", { episodeId });
  mentionStore.upsertEpisodeMentions(projectId, "e0", [row("c-su"), row("c-lin")]);
  mentionStore.upsertEpisodeMentions(projectId, "e1", [row("c-su", { presence: "mentioned" }), row("c-he")]);
  // 番外 is no episode of the plan and no story time is told for it. c-an appears nowhere else and
  // therefore has no gap to show.
  mentionStore.upsertEpisodeMentions(projectId, "番外", [row("c-he"), row("c-an")]);
  mentionStore.upsertEpisodeMentions(projectId, "e2", [row("c-lin")]);

  // The anchor is the latest story time, 30. c-su was last mentioned in e1 at 20, a gap of 10;
  // c-he is measured by the change in e0 at 10, a gap of 20, and the longer gap comes first. c-lin
  // appears in e2 at 30 itself and is left out. The slice drops the closing line of the reply.
  const { output, metadata } = await query({ view: "gap_stats" });
  expect(metadata).toMatchObject({ anchorStoryTime: 30 });
  expect(output.split("\n").slice(0, -1)).toEqual([
    "## 出场间隔统计（全部实体）",
    "（锚点 = 故事当前进度 storyTime 30）",
    "- c-he · 最后露面 e0（storyTime 10），距今 20 —— 世界状态口径（最后状态变化）",
    "- c-su · 最后露面 e1（storyTime 20），距今 10 —— 出场账口径（登场与被提及都算）",
  ]);
  // With presence "present" the mere mention in e1 no longer counts, so the last appearance of
  // c-su moves back to e0 at story time 10.
  expect((await query({ view: "gap_stats", entry_id: "c-su", presence: "present" })).metadata?.stats).toMatchObject([
    { entryId: "c-su", lastStoryTime: 10 },
  ]);
  expect((await query({ view: "gap_stats", entry_id: "c-lin" })).output).toContain("实体 c-lin 没有可统计的出场记录");

  // The aggregates count chapters of either presence, and 番外 counts too: c-he has e1 and 番外, which
  // makes two. Its last episode is still e1, although the row in 番外 was written later.
  expect(await mentionStore.getMentionAggregates(projectId)).toEqual([
    { entryId: "c-an", chapterCount: 1, lastEpisodeId: "番外" },
    { entryId: "c-he", chapterCount: 2, lastEpisodeId: "e1" },
    { entryId: "c-lin", chapterCount: 2, lastEpisodeId: "e2" },
    { entryId: "c-su", chapterCount: 2, lastEpisodeId: "e1" },
  ]);

  // Nobody has to bring back whom the author has deleted.
  mentionStore.upsertEpisodeMentions(projectId, "e0", [row("deleted")]);
  expect((await query({ view: "gap_stats" })).output).not.toContain("deleted");
});

it("lists the signals of three chapters, past rows that cannot be read", async () => {
  const { mentionStore, database, projectId } = ledgers;
  for (let chapter = 1; chapter <= 6; chapter++) mentionStore.upsertEpisodeMentions(projectId, `e${chapter}`, [], []);
  // A lone bracket is not valid JSON, so the two newest rows cannot be parsed. The limit of three
  // must count readable rows only, which moves the window back to e4, e3 and e2, and two log
  // entries are left behind.
  database.getDb().exec("UPDATE tessary_mention_signals SET signals = '[' WHERE episode_id IN ('e5', 'e6')");
  const episodes = mentionStore.listRecentEpisodeMentionSignals(projectId, 3);
  expect(episodes.map(({ episodeId }) => episodeId)).toEqual(["e4", "e3", "e2"]);
  expect(ledgers.entries).toHaveLength(2);
});

it("answers a model with the latest of a long ledger, and a program with all of it", async () => {
  // The numbers are padded to three digits so that sorting by text gives the same order as sorting
  // by number, which the pattern below needs to find card-099 last.
  const cast = Array.from({ length: 100 }, (_, at) => row(`card-${String(at).padStart(3, "0")}`));
  for (let chapter = 100; chapter < 160; chapter++) {
    ledgers.mentionStore.upsertEpisodeMentions(ledgers.projectId, `e${chapter}`, cast);
  }
  const { output, metadata } = await query({});
  // 60 chapters of 100 cards make 6000 rows. The metadata carries them all, while the text stays
  // below its bound by dropping the oldest and saying how many were left out.
  expect(metadata?.rows).toHaveLength(6000);
  expect(output.length).toBeLessThan(60_000);
  expect(output).toMatch(/^## 出场账：全部账行（6000 条）\n- e1[45]\d[\s\S]*e159 · card-099[\s\S]*更早的 \d+ 项未列出/);
  // A call with a session gets the full count but no rows in the metadata, so the long list does
  // not reach the model a second way.
  expect((await query({}, { sessionId: "leader" })).metadata).toMatchObject({ count: 6000, rows: [] });
});

it("tells of a life in the order of the book, also where some chapters have no summary yet", async () => {
  // The ids run against the alphabet on purpose: sorting by id would give chapters 2, 1, 0. Only
  // the last one has a summary, so the order has to come from the plan.
  const outlines = ["z-first", "m-second", "a-third"].map((id, index) => ({ id, index, title: id }));
  plan({ episode_outlines: outlines });
  for (const { id } of outlines) await record(id, { draftText: "林晚来了。" });
  await ledgers.call("materialize_chapter_summary", { episodeId: "a-third" });
  const { output } = await query({ entry_id: "c-lin" });
  expect(output.match(/第 \d+ 章/g)).toEqual(["第 0 章", "第 1 章", "第 2 章"]);
});
