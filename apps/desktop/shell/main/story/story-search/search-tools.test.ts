/*
 * Calls the search tools by id and checks their hits, their output text and the warnings they log.
 * The tests share one index that is set up once and not emptied between them, so entries of one
 * test are still there in the next; words, statuses or projects of their own keep them apart. The
 * model switches and the library readers are shared and mutable too: a test that turns a model on
 * turns it off at its end. The tests therefore depend on their order in places.
 */
import { type CraftCard, type EntryHit, type ResolvedModel, recordsIn } from "@tessary/shared-contracts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { CRAFT_VECTORS } from "../../ground/database/tables/craft-entries";
import { ENTRY_VECTORS } from "../../ground/database/tables/story-entries";
import { replaceVectorTable } from "../../ground/database/vector-tables";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createMentionStore } from "../mentions/mention-store";
import { floatArrayToBuffer } from "../story-index/vector-table";
import type { CraftReaders } from "./craft-sources";
import { createStorySearchTools } from "./search-tools";

let index: IndexedProjects;
let tools: ToolHandlers;
/**
 * The two projects of most tests: the helpers search novel unless told otherwise, and copy holds
 * what must not leak into it.
 */
let novel: string;
let copy: string;
const folders = new Map<string, string>();
/** The models that the author has. */
const has = { embedding: false, rerank: false };
/**
 * Filled in by the last test. A reader that is missing here answers as if the library held
 * nothing.
 */
const library: Partial<CraftReaders> = {};

beforeAll(async () => {
  index = await openIndexedProjects({ dimensions: 2 });
  const { database, projectRepository, projectDocuments, worldStore, log, server } = index;
  // The flag is read at each call, so a test can switch a model on or off without building the
  // tools again.
  const modelOf = (capability: "embedding" | "rerank"): ResolvedModel | undefined =>
    has[capability]
      ? {
          keyId: "k",
          modelId: capability,
          protocol: "openai-compatible",
          baseUrl: server.address,
          apiKey: "sk",
          capability,
        }
      : undefined;
  tools = createStorySearchTools({
    database,
    projectRepository,
    projectDocuments,
    mentionStore: createMentionStore({ database, worldStore, log }),
    models: {
      resolveEmbeddingModel: () => modelOf("embedding"),
      resolveRerankModel: () => modelOf("rerank"),
      // The resolved model already carries its address and key, so it is handed back as it is.
      resolveModelToCall: async (model) => model as ResolvedModel,
    },
    craftReaders: {
      // The readers look into library when they are called, not when the tools are built, so a
      // later assignment takes effect.
      getCraftCard: (id) => library.getCraftCard?.(id) ?? null,
      getCraftTerm: (id) => library.getCraftTerm?.(id) ?? null,
      getMaterialRow: (id) => library.getMaterialRow?.(id) ?? null,
      lookupMaterialChunkSpans: (ids) => library.lookupMaterialChunkSpans?.(ids) ?? new Map(),
    },
    log,
  });
  for (const name of ["长夜", "副本"]) {
    const { projectId, folder } = index.addProject(name);
    folders.set(projectId, folder);
  }
  // A Map gives its keys in insertion order, so 长夜 becomes novel and 副本 becomes copy.
  [novel = "", copy = ""] = folders.keys();
  // Two dimensions, to fit the pairs of numbers that addEntry writes and the embeddings that the
  // tests script.
  replaceVectorTable(database.getDb(), ENTRY_VECTORS, 2);
  replaceVectorTable(database.getDb(), CRAFT_VECTORS, 2);
});
afterAll(() => index.close());

interface Entry {
  type?: string;
  kind?: string;
  status?: string | null;
  body?: string;
  summary?: string;
  updated?: string;
  vector?: [number, number];
  /**
   * Counted from 0, with the end left out: [4, 2, 5] is shown as chapter 5, paragraphs 3 to 5.
   */
  passage?: [chapterIndex: number | null, paraStart: number, paraEnd: number];
}

function addEntry(projectId: string, id: string, name: string, entry: Entry = {}) {
  // Defaults apply only to what is left out, so an explicit null for status reaches the table as
  // null.
  const { type = "character", kind = "setting_card", status = "active", body = name, vector, passage } = entry;
  const db = index.database.getDb();
  const [chapterIndex = null, paraStart = null, paraEnd = null] = passage ?? [];
  db.prepare(
    `INSERT INTO tessary_entry (entry_id, project_id, entry_type, source_kind, name, body_text, status, summary_text,
       updated_at, chapter_id, chapter_index, para_start, para_end) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    id,
    projectId,
    type,
    kind,
    name,
    body,
    status,
    entry.summary ?? null,
    entry.updated ?? "2031-01-01",
    passage ? "第05章" : null,
    chapterIndex,
    paraStart,
    paraEnd,
  );
  // An entry without a vector can be found by its words alone.
  if (!vector) return;
  // The vector row has its own copy of project, type, kind and status, so it is written from the
  // same values as the entry.
  db.prepare(
    `INSERT INTO entry_vec (vector_id, project_id, entry_id, entry_type, source_kind, vector_kind, status, visibility,
       embedding) VALUES (?, ?, ?, ?, ?, 'body', ?, 'known', ?)`,
  ).run(`${id}#body`, projectId, id, type, kind, status ?? "", floatArrayToBuffer(vector));
}

/**
 * The params go in unchecked, so a test can also send invalid ones and read the refusal.
 */
async function call(toolId: string, params: unknown, projectId = novel) {
  const handler = tools.get(toolId);
  if (!handler) throw new Error(`No tool ${toolId}`);
  // A tool learns its project from the folder. A project that was never added gets a path that
  // belongs to none.
  const projectDir = folders.get(projectId) ?? "/elsewhere";
  return handler({ params, projectDir, sessionId: "", abort: new AbortController().signal });
}
/**
 * A failed search has an empty list of hits too, so tests of failures use call and read the output
 * instead.
 */
const find = async (params: object, projectId = novel) =>
  (await call("query_story", params, projectId)).metadata?.hits as EntryHit[];
const idsOf = (hits: readonly { entryId: string }[]) => hits.map(({ entryId }) => entryId);

it("finds a card by its words however many passages of other novels hold them", async () => {
  // After 60 rounds, 120 passages in two projects hold the name. If a limit cut the list before
  // project and type were applied, they could crowd out the one card.
  for (let at = 0; at < 60; at++) {
    addEntry(copy, `c${at}`, "林风远", { kind: "chapter", type: "chapter" });
    addEntry(novel, `n${at}`, "第一章", {
      kind: "chapter",
      type: "chapter",
      body: "林风远又提起灯。林风远",
      passage: [4, 2, 5],
    });
  }
  // 200 times four characters and then the name make a body of 803 characters, with the match at
  // its very end.
  addEntry(novel, "lin", "林风远", { body: `${"守灯人。".repeat(200)}林风远` });
  const { title, output, metadata } = await call("query_story", {
    query: '"林风远"*',
    entry_type: "character",
    status: "",
  });
  // The title repeats the query with its quotes and asterisk, which must not hinder the match.
  expect(title).toBe('query_story: "林风远"*');
  expect(metadata).toMatchObject({
    count: 1,
    hits: [{ entryId: "lin", projectId: novel, ftsRank: expect.any(Number) }],
  });
  const [heading, body, relevance] = output.split("\n");
  // The body of 803 characters comes back cut to 501, and 0.0164 is 1 / 61 rounded.
  expect([heading, body?.length, relevance]).toEqual([
    expect.stringMatching(/^## 林风远 \(character\) id=./),
    501,
    "_相关性: 0.0164_",
  ]);

  const passages = await call("query_story", { query: "林风远", k: 80, entry_type: "chapter" });
  // 60 passages match and k asks for 80, yet the count stops at 50.
  expect(passages.metadata).toMatchObject({ count: 50 });
  expect(passages.output).toMatch(/^## 第一章（出处：第5章 第3-5段）\n/);
});

it("finds names of two characters, and takes signs of a pattern as they are", async () => {
  addEntry(novel, "su-friend", "苏家的旧友", { body: "他记得苏晚。", updated: "2031-03-01" });
  addEntry(novel, "su-letter", "一封信", { body: "苏晚亲启", updated: "2031-04-01" });
  addEntry(novel, "su", "苏晚", { updated: "2030-01-01" });
  addEntry(copy, "su-copy", "苏晚");
  const hits = await find({ query: "苏晚" });
  // su is the oldest of the three and still comes first, as the query is its name. The other two
  // hold it in the body and follow with the newest first.
  expect(idsOf(hits)).toEqual(["su", "su-letter", "su-friend"]);
  // Without ftsRank the hit can't have come from the full-text ranking.
  expect(hits[0]).not.toHaveProperty("ftsRank");
  // In a LIKE pattern % matches any text and _ any one character, so unescaped signs would bring
  // up entries that don't hold them.
  for (const query of ["%", "_夜", "\\"]) expect(await find({ query })).toEqual([]);
  expect(await call("query_story", { query: "渡口" })).toMatchObject({
    output: '未找到与 "渡口" 相关的条目。',
    metadata: { count: 0, hits: [] },
  });
});

it("finds what a question is about, and what holds all of its words first", async () => {
  addEntry(novel, "alley", "第七章", { body: "柳条巷尽头有一扇门。", updated: "2031-05-01" });
  addEntry(novel, "key", "第九章", { body: "钥匙在柳条巷口的石头底下。" });
  addEntry(novel, "master", "宋闻", { body: "他的师父是韩松年。" });
  // key holds both words and alley only 柳条巷. By date alone alley would lead, as it is the newer
  // one.
  expect(idsOf(await find({ query: "柳条巷 钥匙" }))).toEqual(["key", "alley"]);
  // The words are spread over the entry: 宋闻 is its name, and 师父 stands in its body.
  expect(idsOf(await find({ query: "宋闻的师父是谁" }))).toEqual(["master"]);
  // 他, 是 and 谁 are function words, and no text holds the three in a row, so the many bodies with 他
  // don't turn up.
  expect(await find({ query: "他是谁" })).toEqual([]);
  addEntry(novel, "buried", "第八章", { body: "他把蓑衣埋了。" });
  // Once the function words are gone, 埋 is left, a word of one character. It is looked for because
  // nothing else is found.
  expect(idsOf(await find({ query: "埋在哪里？" }))).toEqual(["buried"]);
});

it("finds the chapter that tells of a promise, not the hundred that pass until it is kept", async () => {
  const { projectId, folder } = index.addProject("长篇");
  folders.set(projectId, folder);
  const passage = { kind: "chapter", type: "chapter" };
  // Keeps the default date, which makes it older than the passages and summaries below.
  addEntry(projectId, "promise", "第3章·段1", { ...passage, body: "“缺的那一页在我这里。”秦渡对宋闻说。" });
  // 96 rounds, each adding a passage with 宋闻 and 答应 and a summary with 缺的那一页. Neither their number
  // nor their later dates may push the promise down.
  for (let at = 4; at < 100; at++) {
    addEntry(projectId, `passage-${at}`, `第${at}章·段1`, {
      ...passage,
      body: "没有人答应。宋闻把灯吹了。",
      updated: "2031-06-01",
    });
    const summary = { kind: "chapter_summary", type: "chapter_summary", updated: "2031-07-01" };
    addEntry(projectId, `summary-${at}`, `第${at}章摘要`, {
      ...summary,
      body: "出场角色：宋闻\n未决承诺：缺的那一页、灯芯的来历",
    });
  }
  for (const query of ["秦渡答应宋闻什么", "缺的那一页"]) {
    // The query is part of the compared value, so a failure shows which of the two it was.
    expect([query, (await find({ query }, projectId))[0]?.entryId]).toEqual([query, "promise"]);
  }
  // These words stand in the summaries alone, so summaries can still be found. Of 96 matches 10
  // come back when no k is given.
  expect(await find({ query: "灯芯的来历" }, projectId)).toHaveLength(10);
});

it("takes the number of a chapter for no word of its text, and says how to read the chapter", async () => {
  addEntry(novel, "chapter-1937", "第1937章·段1", { body: "雨停了，灯灭了。" });
  addEntry(novel, "chapter-38", "第38章·段1", { body: "雨伞丢了。" });
  // 第1937章 contains 37章, so a search for the number could bring up chapter-1937. With the number
  // left out, 雨伞 leads to chapter-38 alone.
  expect(idsOf(await find({ query: "第37章 雨伞" }))).toEqual(["chapter-38"]);
  const { output } = await call("query_story", { query: "第37章 谁来了" });
  expect(output).toContain("未找到");
  expect(output).toMatch(/读第37章的原文用 chapter_read/);
});

it("answers each project with its own entries, under the ids that the project knows", async () => {
  addEntry(novel, "lamp", "引路灯塔");
  // novel already has the id lamp, so this entry is stored with its project behind the id. Both
  // tools must still give and take the plain lamp.
  addEntry(copy, `lamp@${copy}`, "引路灯塔");
  for (const projectId of [novel, copy]) {
    expect(await find({ query: "引路灯塔" }, projectId)).toMatchObject([{ entryId: "lamp", projectId }]);
    expect(await call("get_entry", { entry_id: "lamp" }, projectId)).toMatchObject({ metadata: { entryId: "lamp" } });
  }
});

it("joins what the words and the meaning find, and asks the rerank model for the order", async () => {
  has.embedding = true;
  // Scripts one answer of the embeddings endpoint. A search with the model on uses it up, so each
  // one below is preceded by its own.
  const embed = (...embedding: number[]) =>
    index.server.scriptFor("embeddings", { raw: JSON.stringify({ data: [{ index: 0, embedding }] }) });
  // Of these entries one is found by words and vector, one by its vector alone and one by its
  // words alone. The fourth is as near as the first but belongs to the other project.
  addEntry(novel, "both", "守塔", { body: "谁在守灯塔？", vector: [1, 0], status: "draft" });
  addEntry(novel, "meaning", "老秦", { vector: [1, 0.2], status: "draft" });
  addEntry(novel, "words", "传言", { body: "谁在守灯塔，没人知道，谁也说不清", status: "draft" });
  addEntry(copy, "elsewhere", "老秦", { vector: [1, 0], status: "draft" });
  // No earlier test uses the status draft, so its filter keeps their entries out of the hits.
  const params = { query: "谁在守灯塔", status: "draft" };

  embed(1, 0);
  const { output, metadata } = await call("query_story", params);
  // The scores fit reciprocal rank fusion, where place r in a list adds 1 / (60 + r): first in
  // three lists gives 3 / 61, second in two gives 2 / 62, second in one gives 1 / 62.
  expect(metadata).toMatchObject({
    hits: [
      { entryId: "both", score: 3 / 61, vectorKind: "body", vecDistance: expect.closeTo(0) },
      { entryId: "words", score: 2 / 62 },
      { entryId: "meaning", score: 1 / 62 },
    ],
  });
  expect(output).toMatch(/^## 守塔 \(character\) id=both\n谁在守灯塔？\n_相关性: 0\.0492 vec=0\.000_\n\n## 传言/);
  // The cosine distance of [1, 0.2] from [1, 0] is 1 - 1 / sqrt(1.04), about 0.019.
  expect(output).toMatch(/_相关性: 0\.0161 vec=0\.019_$/);

  has.rerank = true;
  // The scores go by place to both, words and meaning. The last two tie at 0.9 and so keep their
  // order, while both falls from first to last.
  const scores = [0.1, 0.9, 0.9].map((relevance_score, at) => ({ index: at, relevance_score }));
  index.server.scriptFor("rerank", { raw: JSON.stringify({ results: scores }) });
  embed(1, 0);
  expect(await find(params)).toMatchObject([{ entryId: "words", rerankScore: 0.9 }, { entryId: "meaning" }, {}]);
  // With the rerank call refused, the fused order stays and is cut to k, which leaves both.
  index.server.scriptFor("rerank", { status: 401 });
  embed(1, 0);
  expect(idsOf(await find({ ...params, k: 1 }))).toEqual(["both"]);
  has.rerank = false;

  // Three numbers don't fit a table of two dimensions, so the vectors are passed over and meaning,
  // which only its vector can find, drops out.
  embed(1, 2, 3);
  expect(idsOf(await find(params))).toEqual(["both", "words"]);
  index.server.scriptFor("embeddings", { status: 401 });
  expect(idsOf(await find(params))).toEqual(["both", "words"]);
  // The warnings are compared as a whole list, so one more from any search before this point would
  // fail the test. Their order is that of the three failures above.
  expect(index.logged.flatMap(({ level, msg }) => (level === 40 ? msg : []))).toEqual([
    "rerank: endpoint failed - skipping rerank stage (RRF top-k)",
    "tessary retrieval: query embedding dim mismatch - skipping vector arm",
    "tessary retrieval: query embed failed - skipping vector arm",
  ]);
  has.embedding = false;
});

it("says that it could not search, instead of finding nothing", async () => {
  // A k that isn't a whole number is refused, not rounded.
  expect((await call("query_story", { query: "灯", k: 2.5 })).output).toBe("检索参数无效，请提供查询文本。");
  expect((await call("query_story", { query: "灯" }, "unknown")).output).toBe(
    "当前项目未注册到数据库，无法检索知识库。",
  );
  expect(await call("query_story", { query: " " })).toEqual({
    title: "query_story",
    output: "请提供检索查询。",
    metadata: { count: 0, hits: [] },
  });
  const db = index.database.getDb();
  // Makes the search fail in the database itself, as it reads this column. The name has to be put
  // back below, since the later tests use the same table.
  db.exec("ALTER TABLE tessary_entry RENAME COLUMN visibility TO seen");
  expect(await call("query_story", { query: "引路灯塔" })).toMatchObject({
    output: expect.stringMatching(/^检索失败: .*visibility/),
    metadata: { count: 0, error: expect.any(String) },
  });
  db.exec("ALTER TABLE tessary_entry RENAME COLUMN seen TO visibility");
});

it("walks from entry to entry, whichever way the relations point", async () => {
  const relate = index.database.getDb().prepare(
    `INSERT INTO tessary_relation (relation_id, project_id, src_entry_id, tgt_entry_id, relation_type, visibility)
     VALUES (?, ?, ?, ?, ?, ?)`,
  );
  // In copy, b, c and d are stored with the project behind the id and a is stored plain. The
  // relations below name all of them by the plain id.
  for (const id of ["a", "b", "c", "d"]) addEntry(copy, id === "a" ? id : `${id}@${copy}`, `人物${id}`);
  // The same ids exist in novel, so entries read without regard to the project would show the
  // wrong names.
  for (const id of ["b", "c", "d"]) addEntry(novel, id, "另一部书的人");
  // From a, the walk finds b and c at depth 1, gone at 2 and d at 3. Both relations of a point
  // towards it, so they have to be followed backwards.
  relate.run("r1", copy, "b", "a", "师徒", "public");
  relate.run("r2", copy, "b", "c", "仇敌", "secret");
  relate.run("r3", copy, "c", "a", "旧识", "public");
  // gone is named by relations only. It can't be shown, but the way to d leads through it.
  relate.run("r4", copy, "c", "gone", "旧识", "public");
  relate.run("r5", copy, "gone", "d", "旧识", "public");
  const walk = async (params: object) => {
    const { metadata } = await call("query_relations", { seed_entry_id: "a", ...params }, copy);
    return recordsIn(metadata?.hits).map(({ entryId, depth }) => `${entryId}${depth}`);
  };
  expect(await walk({ depth: 9 })).toEqual(["b1", "c1", "d3"]);
  // b, c and gone use up the three places, so d is cut and two hits are left.
  expect(await walk({ depth: 9, budget: 3 })).toEqual(["b1", "c1"]);
  // A depth of 0 can't reach walkFrom as it is, for that would stop at the seed and find nothing.
  expect(await walk({ depth: 0 })).toEqual(["b1", "c1"]);
  expect(await walk({ relation_type: "师徒" })).toEqual(["b1"]);
  // The one secret relation joins b and c, and a has only public ones, so the walk can't leave the
  // seed.
  expect(await walk({ visibility: "secret" })).toEqual([]);
  // The hits are c, a and b. gone isn't counted among them but does count as a hop, which puts a
  // at 3.
  expect(await call("query_relations", { seed_entry_id: "d", depth: 3 }, copy)).toEqual({
    title: "query_relations: d (3)",
    output: expect.stringContaining("## 人物a (character)\n人物a\n_关系: 旧识 · hop=3_"),
    metadata: expect.objectContaining({
      count: 3,
      seedEntryId: "d",
      depth: 3,
      budget: 20,
      hits: expect.arrayContaining([expect.objectContaining({ entryId: "a", viaPath: ["d", "gone", "c", "a"] })]),
    }),
  });
  expect((await call("query_relations", {}, copy)).output).toBe("检索参数无效，请提供 seed_entry_id（起点条目 id）。");
  // This call goes to novel, which has no relations, so those of copy must not answer.
  expect((await call("query_relations", { seed_entry_id: "a" })).output).toBe("未找到结构关联条目。");
});

it("leafs through the story's entities", async () => {
  const { projectId, folder } = index.addProject("目录");
  folders.set(projectId, folder);
  const list = (params?: object) => call("catalog_entries", params, projectId);
  // A project without entries is a valid answer: ok stays true and the rows are empty.
  expect(await list()).toMatchObject({
    output: "没有匹配的条目。可放宽过滤条件（entry_type/status），或先确认项目已建立设定卡/设定文档。",
    metadata: { ok: true, total: 0, offset: 0, limit: 20, rows: [] },
  });
  // 45 entries, e10 to e54. Only the first has a summary, at 61 characters one longer than the
  // catalogue shows.
  for (let at = 10; at < 55; at++)
    addEntry(projectId, `e${at}`, `人物${at}`, { summary: at === 10 ? "灯".repeat(61) : "" });
  // Has no status, so it is missing from the 45 active entries and makes 46 when no status is
  // asked for.
  addEntry(projectId, "rules", "规矩", { kind: "setting_md", type: "rule", status: null });
  // A passage is no entity, so it counts in neither total.
  addEntry(projectId, "passage", "第一章", { kind: "chapter" });
  // ep2 goes in before ep1, so the last appearance can't simply be the row that was added last.
  index.database
    .getDb()
    .prepare(
      `INSERT INTO tessary_mention (project_id, episode_id, entry_id, presence, source)
       VALUES (?, 'ep2', 'e10', 'present', 'full'), (?, 'ep1', 'e10', 'present', 'full')`,
    )
    .run(projectId, projectId);

  const first = await list({ status: "active" });
  const lines = first.output.split("\n");
  expect(lines.slice(0, 3)).toEqual([
    "## 实体目录（active）",
    `- e10 · 人物10（character） · 出场 2 章，最后 ep2 —— ${"灯".repeat(60)}…`,
    "- e11 · 人物11（character）",
  ]);
  expect(lines.at(-2)).toBe("_共 45 条，本页第 1-20 条——还有更多，翻下一页传 offset=20。_");
  // With the default limit of 20, an offset of 26 covers places 27 to 46 and so ends exactly on
  // the last.
  expect((await list({ offset: 26 })).output).toContain("_共 46 条，本页第 27-46 条（已到末页）。_");
  // Of 46 entries the last has the offset 45, so 46 is already past the end.
  expect((await list({ offset: 46 })).output).toContain("请回退 offset（≤ 45）重查。");
  // A limit that is too large is refused, not quietly lowered.
  expect(await list({ limit: 101 })).toMatchObject({ metadata: { ok: false, reason: "invalid_params" } });

  // A null status, missing mentions and a missing summary each get words of their own in the
  // output, while the metadata keeps the nulls.
  expect(await call("get_entry", { entry_id: "rules" }, projectId)).toMatchObject({
    title: "get_entry: rules",
    output:
      "## 规矩（rule）\n状态: （无状态概念——设定散文/参考文档） · 可见性: known\n出场: 出场账未建立（该实体暂无登场/提及记录，或账目未随写作建立）\n简述: （未生成）\n\n规矩",
    metadata: { detail: { entryId: "rules", summaryText: null, status: null }, mentionStats: {} },
  });
  // The row exists, but get_entry answers only for what the catalogue lists.
  expect(await call("get_entry", { entry_id: "passage" }, projectId)).toMatchObject({
    metadata: { ok: false, reason: "entry_not_found", entryId: "passage" },
  });
});

const cardId = "card-0123456789ab";
/**
 * Shown with the same numbers, 1–2 and 10–20, unlike the passages of a story, whose start is
 * counted from 0.
 */
const anchor = { chapterIndex: 0, charStart: 10, charEnd: 20, paraStart: 1, paraEnd: 2 };
/**
 * The rank is the quote as well unless more replaces it, so the output tells which teaching was
 * taken.
 */
const teaching = (rank: string, more: object = {}) => ({
  materialId: "m1",
  author: null,
  quote: rank,
  rank,
  anchor,
  ...more,
});
/**
 * The cast lets a test replace any field without a check against CraftCard.
 */
const cardWith = (more: object) =>
  ({
    title: "半句话",
    category: "fubi",
    termId: "t1",
    status: "verified",
    claim: { condensed: "只说一半", points: ["停在动词上"], scenarios: [], counterexamples: ["通篇如此"] },
    tags: ["留白"],
    teachings: [teaching("normal")],
    ...more,
  }) as unknown as CraftCard;

it("finds knowledge of the craft by tags alone, and shows cards as they are now", async () => {
  const write = index.database.getDb().prepare(
    `INSERT INTO tessary_craft_entry (craft_id, craft_type, source_kind, name, body_text, tags, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  const tags = JSON.stringify(["留白", "结尾"]);
  // 1200 characters, of which the output shows 800 and an ellipsis.
  write.run("doc-1", "ending", "bundled", "收尾", "停在动作上。".repeat(200), tags, "2031-01-01");
  // The indexed name and text differ from those of cardWith, so the output shows which of the two
  // it was made from.
  write.run(`card:${cardId}`, "fubi", "craft_card", "旧名", "旧主张", tags, "2031-01-02");
  write.run("mat:m1.ch0#c0", "material", "material_chunk", "某书·c0", "停在动作上，别解释。", null, "2031-01-03");

  // A reader that throws must not fail the search; the card then appears with its indexed text.
  library.getCraftCard = () => {
    throw new Error("disk I/O error");
  };
  // The same tag once with its sign, once with spaces around it, and one tag that no entry has: a
  // single match is enough.
  const browse = () => call("query_craft", { tags: ["#留白", " 留白 ", "无此标签"] });
  const { title, output, metadata } = await browse();
  expect(title).toBe("query_craft: ##留白 # 留白  #无此标签");
  // With no query there is nothing to rank, so the scores are 0 and the newer entry comes first.
  expect(metadata).toMatchObject({ count: 2, hits: [{ craftId: `card:${cardId}`, score: 0 }, { craftId: "doc-1" }] });
  expect(output).toMatch(
    /^## 旧名 \(fubi\)\n旧主张\n_相关性: 0\.0000_\n\n## 收尾 \(ending\)\n.{800}…\n_相关性: 0\.0000_$/,
  );

  const quote = "灯".repeat(130);
  // Two of the three are shown, both approved, though a normal one stands first. The quote of 130
  // characters is cut to 120.
  const teachings = [teaching("normal"), teaching("approved", { quote, author: "老秦" }), teaching("approved")];
  library.getCraftCard = () => cardWith({ teachings });
  library.getCraftTerm = () => ({ name: "留白" });
  library.getMaterialRow = () => ({ name: "某书" });
  const place = "_原文定位: 段落 1–2 · 字符 10–20（材料「某书」派生 .md 基面，可回原文）_";
  expect((await browse()).output.split("\n\n## 收尾")[0]).toBe(
    [
      "## 半句话（伏笔·留白）",
      "主张：只说一半",
      "",
      "操作要点：",
      "- 停在动词上",
      "",
      "反例：",
      "- 通篇如此",
      "标签: #留白",
      "讲法：",
      `1. 「${"灯".repeat(120)}…」（老秦） ${place}`,
      `2. 「approved」 ${place}`,
      "_相关性: 0.0000_",
    ].join("\n"),
  );
  // The index still finds the card, hence the count of 1, but its present status keeps it out of
  // the output.
  library.getCraftCard = () => cardWith({ status: "rejected" });
  expect(await call("query_craft", { tags: ["留白"], craft_type: "fubi" })).toMatchObject({
    output: "命中的手艺卡已删除或审阅状态已变化，本次无可注入的手艺内容。",
    metadata: { count: 1 },
  });

  // The place of a chunk is looked up by its id in the index, as the row itself doesn't hold it.
  library.lookupMaterialChunkSpans = () => new Map([["mat:m1.ch0#c0", anchor]]);
  expect((await call("query_craft", { query: "停在动作上", craft_type: "material" })).output).toBe(
    "## 某书·c0 (material)\n停在动作上，别解释。\n_原文定位: 段落 1–2 · 字符 10–20（材料派生 .md 基面，可回原文）_\n_相关性: 0.0328_",
  );
  expect((await call("query_craft", { tags: ["无此标签"] })).output).toBe("未找到匹配标签 #无此标签 的 craft 条目。");
  expect((await call("query_craft", { tags: [] })).output).toBe("请提供检索查询。");
  // Nothing is left of this tag without its sign, so it filters nothing. The one hit is the
  // material, the newest of the three and the only one without tags.
  expect(await call("query_craft", { tags: ["#"], k: 1 })).toMatchObject({
    metadata: { hits: [{ craftType: "material" }] },
  });
});
