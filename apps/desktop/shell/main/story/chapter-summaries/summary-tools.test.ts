/*
 * Checks the chapter summary tools through the same calls a program or a conversation would make,
 * against ledgers opened fresh for each case. A case first lays down a plan and tells world
 * changes at story times, then materializes or queries, and compares the reply text, its metadata
 * and at times the world store itself. Order matters throughout: a `tell` after a materialization
 * is what leaves a summary overtaken, and a query is what brings it up to date again.
 */
import { type ChapterStateSummary, recordsIn } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ChapterLedgers, openChapterLedgers } from "../../../../../../tests/support/chapter-ledgers";

/**
 * Replaced before and closed after each case, so story times, checkpoints and overtaken marks
 * never carry over from one case to the next.
 */
let ledgers: ChapterLedgers;

beforeEach(async () => {
  ledgers = await openChapterLedgers();
});
afterEach(() => ledgers.close());

const promise = (id: string) => ({ id, title: `${id}之谜`, summary: "欠读者的答案" });
/**
 * The id joins promise and kind, so a promise can have one beat of a kind here. `place` decides
 * whether a beat names its chapter itself or leaves that to its scene.
 */
const beat = (promiseId: string, kind: string, place: object) => ({
  id: `${promiseId}-${kind}`,
  promiseId,
  kind,
  ...place,
});
/**
 * `fields` is spread last, so a case can override the defaults as well as add a chapter or spans.
 */
const scene = (id: string, fields: object) => ({
  id,
  storyTime: 1,
  presentationOrder: { chapter: 1, pos: 1 },
  lineTags: [],
  ...fields,
});
/**
 * Ids and indexes run together from e1 with index 1 to e6 with index 6. An id such as e9 therefore
 * has no place in the outline.
 */
const EPISODES = [1, 2, 3, 4, 5, 6].map((index) => ({ id: `e${index}`, index, title: `第${index}章`, summary: "" }));

/**
 * The summary is taken from the metadata, since the output text holds just its size and flags. The
 * cast checks nothing: a failed call shows up as an undefined `summary`.
 */
const materialize = async (episodeId: string) => {
  const reply = await ledgers.call("materialize_chapter_summary", { episodeId });
  return { ...reply, summary: reply.metadata?.summary as ChapterStateSummary };
};

it("tells who is on stage after a chapter, who left it, and what is owed", async () => {
  // The payoff of 信 names no chapter. Its scene s5 belongs to e9 but is told in e5, and that span
  // alone makes the payoff count for e5. 桥 has no beats at all and must still be owed.
  ledgers.plan({
    episode_outlines: EPISODES,
    scene_graph: {
      nodes: [scene("s5", { episodeId: "e9", presentationSpans: [{ episodeId: "e5", chapter: 5, pos: 1 }] })],
    },
    promise_registry: {
      promises: ["信", "灯", "桥"].map(promise),
      beats: [
        beat("信", "plant", { sceneRef: "s0", episodeId: "e1" }),
        beat("信", "payoff", { sceneRef: "s5" }),
        beat("灯", "plant", { sceneRef: "s0", episodeId: "e2" }),
        beat("灯", "payoff", { sceneRef: "s0", episodeId: "e6" }),
      ],
    },
  });
  const known = (id: string) => ({ id, type: "character", name: id });
  ledgers.tell("e2", 20, [{ subjectId: "离人" }], [known("离人")]);
  ledgers.tell("e3", 30, [{ subjectId: "旧友", value: "城" }], [known("旧友")]);
  // A slice without changes must not widen the chapter's window: e5 is expected to start at 50,
  // not at 40.
  ledgers.tell("e5", 40, []);
  ledgers.tell("e5", 50, [{ subjectId: "林晚", axis: "relational", summary: "雨夜和解" }], [known("林晚")]);
  // e6 lies earlier in story time but later in the book. Its changes must stay out of e5's
  // summary: 后来者 is absent there, and 离人 still counts as last changed in e2.
  ledgers.tell("e6", 10, [{ subjectId: "后来者" }, { subjectId: "离人" }], [known("后来者")]);

  const { title, output, summary } = await materialize("e5");
  expect(title).toBe("materialize_chapter_summary: e5");
  expect(output).toMatch(/^已物化章节摘要 e5（token≈\d+；checkpoint 2 个）。$/);
  // Seen from e5, 离人 was last changed three chapters back and is dormant, while 旧友, two chapters
  // back, is still among the end states. 灯 is paid off in e6, so it is both open and due in the
  // next chapter.
  expect(summary).toMatchObject({
    episodeIndex: 5,
    storyTimeStart: 50,
    storyTimeEnd: 50,
    characterEndStates: [{ subjectId: "林晚" }, { subjectId: "旧友", state: { at: "城" } }],
    oracleDormant: [{ subjectId: "离人", lastChangedEpisodeId: "e2" }],
    relationshipChanges: [{ subjectId: "林晚", summary: "雨夜和解" }],
    foreshadowChanges: [{ promiseId: "信", stageChange: { from: "planted", to: "paid_off" } }],
    newEntities: [{ subjectId: "林晚" }],
    openPromises: [{ promiseId: "灯" }, { promiseId: "桥" }],
    nextChapterPayoffs: [{ promiseId: "灯" }],
  });
  // Without a write in between, making the summary again gives an equal one, and the second repeat
  // reports no new checkpoint.
  expect((await materialize("e5")).summary).toEqual(summary);
  expect((await materialize("e5")).output).toContain("checkpoint 0 个");

  // From 0 to 49 with both ends counted makes 50 chapters, the widest range that is accepted.
  const listed = await ledgers.call("query_chapter_summary", { fromIndex: 0, toIndex: 49 });
  expect(listed).toMatchObject({ title: "query_chapter_summary (1)", metadata: { ok: true, count: 1 } });
  expect(listed.output).toMatch(
    /^## 章节摘要\n- e5 \[#5] — 终态 2 · 休眠 1 · 关系 1 · 伏笔 1 · 新实体 1 · 未决 2 · 下章回收 1（≈\d+ tokens）\n/,
  );
  const named = await ledgers.call("query_chapter_summary", { episodeIds: ["e5", "e9"] });
  expect(named.output).toContain("\n- e9 — 没有摘要");
  // Two lines are dropped, the title and the one line for e5. What is left is a JSON line for each
  // of the two end states, then one for the chapter's events.
  const [lin, friend, events] = listed.output
    .split("\n")
    .slice(2)
    .map((line) => JSON.parse(line));
  expect([lin, friend]).toMatchObject([{ subjectId: "林晚" }, { episodeId: "e5", state: { at: "城" } }]);
  expect(summary).toMatchObject(events);
  expect(events).toMatchObject({ relationshipChanges: [{ summary: "雨夜和解" }], openPromises: [{}, {}] });
  // Indexing runs on after the tool has replied, so the entry has to be waited for. Its name
  // counts one higher than the index 5 of the chapter.
  await vi.waitFor(() => expect(ledgers.find("雨夜和解").map(({ name }) => name)).toEqual(["第6章摘要"]));
});

it("advances the state from which a busy subject is folded", async () => {
  ledgers.plan({ episode_outlines: EPISODES });
  // One patch from e1 and these 30 from e2 give the 31 folded patches expected below. The subject
  // is left out, which the helper takes as `lin`.
  const changes = Array.from({ length: 30 }, (_, at) => ({ path: `/facts/${at}` }));
  ledgers.tell("e1", 10, [{}], [{ id: "lin", type: "character" }]);
  await materialize("e1");
  ledgers.tell("e2", 20, changes);
  expect((await materialize("e2")).metadata?.checkpointCount).toBe(1);
  expect(ledgers.worldStore.getLatestWorldCheckpoint(ledgers.projectId, "lin")).toMatchObject({
    atStoryTime: 20,
    patchCountFolded: 31,
  });
});

it("says what is missing where the plan cannot be read", async () => {
  // No plan is laid down here, so the chapter has no index. The summary must still be made, with
  // the end states known from story time alone: `su` changes at 20, after e1 has ended at 10, and
  // is left out.
  ledgers.tell("e1", 10, [{}], [{ id: "lin", type: "character" }]);
  ledgers.tell("e2", 20, [{ subjectId: "su" }], [{ id: "su", type: "character" }]);
  const { output, summary } = await materialize("e1");
  expect(summary).toMatchObject({ episodeIndex: null, characterEndStates: [{ subjectId: "lin" }], oracleDormant: [] });
  expect(output).toContain("；⚠ episode_outlines 缺 index");
  expect(summary.degradedNote).toContain("promise_registry 缺失");
});

it("never stores what a write has overtaken", async () => {
  ledgers.plan({ episode_outlines: EPISODES });
  ledgers.tell("e1", 10, [{ value: "桥" }], [{ id: "lin", type: "character" }]);
  // Started but not awaited, so that the spy below is in place before the work first asks for the
  // number of writes.
  const reading = materialize("e1");
  // Taken before the spy replaces it. Called through the store, the inner call would add to the
  // number of calls checked at the end.
  const { countWorldWrites } = ledgers.worldStore;
  // The first answer is the true count, but a write is set to land right after it. The count then
  // no longer matches what was read, and the work has to start over until it sees 城 instead of 桥.
  const asked = vi.spyOn(ledgers.worldStore, "countWorldWrites").mockImplementationOnce(() => {
    const before = countWorldWrites();
    setImmediate(() => ledgers.tell("e1", 10, [{ value: "城" }]));
    return before;
  });
  expect((await reading).summary.characterEndStates).toMatchObject([{ state: { at: "城" } }]);
  // Two calls would do for a single pass with a count before and after it; more than two show that
  // a further pass was made.
  expect(asked.mock.calls.length).toBeGreaterThan(2);
});

it("makes a summary anew that an earlier chapter has overtaken, and lets the later of two chapters at one hour decide", async () => {
  ledgers.plan({ episode_outlines: EPISODES });
  const { worldStore, projectId } = ledgers;
  // Asks without `timesOnly`, so calling it also renews the overtaken summaries within the query.
  const told = async (query: object) => {
    const { metadata } = await ledgers.call("query_chapter_summary", query);
    return recordsIn(metadata?.summaries).map(({ summary }) => (summary as ChapterStateSummary).characterEndStates);
  };
  ledgers.tell("e1", 10, [{ path: "/lamp", value: "亮" }], [{ id: "lin", type: "character" }]);
  ledgers.tell("e2", 20, [{ value: "桥" }]);
  ledgers.tell("e3", 20, [{ value: "城" }]);
  for (const episodeId of ["e1", "e2", "e3"]) await materialize(episodeId);

  // Both writes come after all three summaries were made. The lamp of e1 lies before the ends of
  // e2 and e3, so these are overtaken along with e1 itself.
  ledgers.tell("e1", 10, [{ path: "/lamp", value: "灭" }]);
  ledgers.tell("e2", 20, [{ value: "井" }]);
  expect(worldStore.listOvertakenSummaries(projectId).sort()).toEqual(["e1", "e2", "e3"]);
  // Asking for times alone must not renew anything, which is why three summaries are still
  // overtaken afterwards.
  const { metadata } = await ledgers.call("query_chapter_summary", { episodeIds: ["e2"], timesOnly: true });
  expect(metadata?.summaries).toEqual([
    { episodeId: "e2", episodeIndex: 2, summary: { storyTimeStart: 20 }, storyTimeEnd: 20 },
  ]);
  expect(worldStore.listOvertakenSummaries(projectId)).toHaveLength(3);
  // e2 and e3 share the hour 20. At the end of e2 the place is 井; at the end of e3 it is 城,
  // although 井 was written last.
  expect(await told({ fromIndex: 2, toIndex: 3 })).toEqual([
    [expect.objectContaining({ state: { lamp: "灭", at: "井" } })],
    [expect.objectContaining({ state: { lamp: "灭", at: "城" } })],
  ]);
  // e1 lay outside the range from 2 to 3, so it stays overtaken until somebody asks for it.
  expect(worldStore.listOvertakenSummaries(projectId)).toEqual(["e1"]);
  expect(worldStore.reduceWorldSubject(projectId, "lin").state).toEqual({ lamp: "灭", at: "城" });
});

it("keeps a chapter's synopsis when its summary is made anew", async () => {
  ledgers.plan({ episode_outlines: EPISODES, asset_cards: [] });
  const declaration = { synopsis: "雨停了", present: [], mentioned: [] };
  // Recorded before e1 has a summary row, so the synopsis cannot be written there yet. It must
  // nevertheless appear once the row has been made, and survive the second materialization.
  const recorded = await ledgers.call("record_episode_mentions", { episodeId: "e1", draftText: "", declaration });
  expect(recorded.output).toBe(
    "已登记 e1 出场账 0 条（含写手申报；章摘要行缺失，梗概未写入；⚠ summary_row_missing）。",
  );
  await materialize("e1");
  ledgers.tell("e1", 10, [{}], [{ id: "lin", type: "character" }]);
  await materialize("e1");
  const read = async () => {
    const { metadata } = await ledgers.call("query_chapter_summary", { episodeIds: ["e1"] });
    return recordsIn(metadata?.summaries)[0]?.summary;
  };
  expect(await read()).toMatchObject({
    synopsis: "雨停了",
    degradedNote: "promise_registry 缺失：伏笔变更 / 未决承诺 / 下章回收降级为空",
  });
  // Recording again without a declaration keeps the old synopsis, but the note must now say that
  // it rests on the text before its revision.
  await ledgers.call("record_episode_mentions", { episodeId: "e1", draftText: "" });
  await materialize("e1");
  expect(await read()).toMatchObject({
    synopsis: "雨停了",
    degradedNote: expect.stringMatching(/；正文已修订：梗概与出场申报基于修订前版本$/),
  });
});

// The cases cover no narrowing at all, half a range, a reversed range, and 0 to 50, which is 51
// chapters and so one too many.
it.each([
  { query: {}, refusal: "需提供 episodeIds 或 fromIndex/toIndex 之一作收窄（至少其一）" },
  { query: { fromIndex: 3 }, refusal: "fromIndex 与 toIndex 须成对提供" },
  { query: { fromIndex: 3, toIndex: 2 }, refusal: "fromIndex 不能大于 toIndex" },
  { query: { fromIndex: 0, toIndex: 50 }, refusal: "范围过大（51 章）：单次上限 50 章" },
])("refuses $query", async ({ query, refusal }) => {
  expect(await ledgers.call("query_chapter_summary", query)).toMatchObject({
    title: "query_chapter_summary",
    output: `参数无效: ${refusal}`,
    metadata: { ok: false, reason: "invalid_params" },
  });
});

it("keeps long summaries out of a conversation", async () => {
  const { output } = await ledgers.call("query_chapter_summary", { episodeIds: ["e1"] });
  expect(output).toBe("未找到匹配的章节摘要（该范围尚未物化——materialize_chapter_summary 触发或 backfill 补建）。");
  ledgers.plan({ episode_outlines: EPISODES });
  // One value of 1.1 million characters is enough to make the result too long for a conversation.
  ledgers.tell("e1", 10, [{ value: "雨".repeat(1_100_000) }], [{ id: "lin", type: "character" }]);
  await materialize("e1");
  const ask = (sessionId: string) => ledgers.call("query_chapter_summary", { episodeIds: ["e1"] }, { sessionId });
  // With an empty session id the metadata keeps the whole summary. With the id `leader` the rows
  // come without it, and the text carries a shortened state instead.
  expect((await ask("")).metadata?.summaries).toMatchObject([{ episodeId: "e1", summary: { episodeId: "e1" } }]);
  const told = await ask("leader");
  expect(told.metadata?.summaries).toEqual([expect.not.objectContaining({ summary: expect.anything() })]);
  expect(told.output).toContain("摘要太长");
  expect(told.output).toContain('"state":{"at":"（太长，可用 query_world_state');
});
