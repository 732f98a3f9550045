/*
 * Calls the world-state tools by their ids, as a conversation or the program would, and checks the
 * text and metadata they reply with. A test first writes through write_world_events or
 * amend_world_state, then asks the reading tools, and at times looks into the ledger's store to
 * see what was really kept. The ledger joins database, store, project folder and log, and sends
 * its notices to push. The later tests feed in more than an answer can hold and check what is left
 * out and how the reply says so.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type AssetCard,
  assetCardSchema,
  type ChapterStateSummary,
  recordsIn,
  type WorldPatchInput,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openWorldLedger } from "../../../../../../tests/support/world-ledger";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";

const push = vi.fn();
let home: string;
let ledger: ReturnType<typeof openWorldLedger>;

beforeEach(() => {
  // A reset, unlike a clear, also removes an implementation, so the push that throws in one test
  // does not reach the next.
  push.mockReset();
  home = mkdtempSync(join(tmpdir(), "world-tools-"));
  ledger = openWorldLedger(home, push);
});
afterEach(() => {
  ledger.database.closeDb();
  rmSync(home, { recursive: true });
});

/**
 * Looks up ledger at the moment of the call, because beforeEach puts a new one there for each
 * test.
 */
const call = (...args: Parameters<typeof ledger.call>) => ledger.call(...args);
const patch = (
  subjectId: string,
  path: string,
  value: WorldPatchInput["value"],
  more: Partial<WorldPatchInput> = {},
) => ({
  subjectId,
  path,
  op: "replace",
  value,
  axis: "physical",
  ...more,
});
/**
 * The slice id follows from the story time, so a second write at the same time goes to the same
 * slice and replaces its derived patches. Pass another id in more.slice to avoid that.
 */
const write = (
  storyTime: number,
  patches: object[],
  more: { subjects?: object[]; tool?: string; slice?: object } = {},
) =>
  call(more.tool ?? "write_world_events", {
    slice: { id: `ep1:${storyTime}`, storyTime, title: "渡口", episodeId: "ep1", ...more.slice },
    patches,
    subjects: more.subjects,
  });
const outputOf = async (toolId: string, params: object) => (await call(toolId, params)).output;
const character = (id: string, name?: string) => ({ id, type: "character", name, firstSeenStoryTime: 1 });

it("says who has a thing now, and not everybody who ever had it", async () => {
  const held = (...by: string[]) => by.map((name) => `subject://character:${name}`);
  const subjects = ["贺四", "柳三娘"].map((name) => character(name));
  // The letter holds a single reference and the boat a list of them, so both forms are searched.
  // Over the two writes 贺四 is referred to three times. Only the boat's crew at 2 still stands,
  // which leaves the letter and the crew at 1 as the two former ones.
  await write(1, [patch("信", "/holder", held("贺四")[0]), patch("船", "/crew", held("贺四", "柳三娘"))], { subjects });
  await write(2, [patch("信", "/holder", held("柳三娘")[0]), patch("船", "/crew", held("贺四"))]);
  expect(await outputOf("find_world_refs", { subjectId: "character:贺四" })).toBe(
    `## 指向 character:贺四 的引用\n- [2] 船 @ /crew → ["subject://character:贺四"]\n（另有 2 处是从前的，后来变了。经过用 query_world_slice 查。）`,
  );
});

it("writes what changed, and tells every window and every reader", async () => {
  // The evidence lies in scene s1 while the same write puts 贺四 in s2. The presence projection at
  // the end of the table reports this mismatch.
  const learnt = patch("贺四", "/knows/信", "在他怀里", { axis: "cognitive", evidenceSceneId: "s1" });
  // The patches say 贺四 and the registration becomes character:贺四. The reply lists the renaming,
  // and the later questions have to use the new id.
  const reply = await write(1, [patch("贺四", "/presence_scene", "s2"), learnt], { subjects: [character("贺四")] });
  expect(reply).toEqual({
    title: "write_world_events: ep1:1",
    output: "已写入 2 条派生 patch（slice=ep1:1, subject 登记数=1）。",
    metadata: {
      ok: true,
      sliceId: "ep1:1",
      storyTime: 1,
      patchCount: 2,
      subjectCount: 1,
      source: "derived",
      subjectRemaps: [{ from: "贺四", to: "character:贺四" }],
      subjectReusedCount: 0,
    },
  });
  // The reference sits in a list inside an object and again within a sentence, to show that the
  // search for references is not limited to plain values.
  await write(3, [patch("船", "/at", { by: ["subject://character:贺四"], note: "见 subject://character:贺四" })], {
    tool: "amend_world_state",
    slice: { kind: "event", summary: "夜里" },
  });
  expect(push.mock.calls).toEqual([
    [
      "world:changed",
      { projectId: ledger.projectId, kind: "slice-written", sliceT: 1, subjectIds: ["character:贺四"] },
    ],
    ["world:changed", { projectId: ledger.projectId, kind: "amendment", sliceT: 3, subjectIds: ["船"] }],
  ]);

  const id = "character:贺四";
  const state = { presence_scene: "s2", knows: { 信: "在他怀里" } };
  const fenced = (value: object) => `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``;
  // The rows hold whole answers, wording included. An at of null means the latest state, just like
  // a missing one. A slice without a patch on the axis asked for stays listed with 0 patches, and
  // the cognition graph without at speaks of story time 3, the last one written, though the
  // knowledge dates from 1.
  const outputs: [string, object, string][] = [
    ["query_world_state", { subjectId: id }, `## ${id} 当前状态\n${fenced(state)}`],
    ["query_world_state", { subjectId: id, attrs: ["knows"] }, `## ${id} 当前状态\n${fenced({ knows: state.knows })}`],
    ["query_world_slice", {}, "## 切面 \n- [1] 渡口\n- [3] 渡口 (event) — 夜里"],
    [
      "query_world_slice",
      { at: 2, withPatches: true, axis: "factional" },
      "## 切面 (≤ storyTime 2)\n- [1] 渡口 · 0 patch(es)",
    ],
    [
      "query_world_slice",
      { at: 2, withPatches: true },
      `## 切面 (≤ storyTime 2)\n- [1] 渡口 · 2 patch(es)\n  - ${id} /presence_scene replace "s2"\n  - ${id} /knows/信 replace "在他怀里"`,
    ],
    ["query_world_slice", { type: "place" }, "未找到匹配的切面。"],
    [
      "find_world_refs",
      { subjectId: id },
      `## 指向 ${id} 的引用\n- [3] 船 @ /at → {"by":["subject://${id}"],"note":"见 subject://${id}"}`,
    ],
    ["find_world_refs", { subjectId: "船" }, "没有发现指向 船 的引用。"],
    [
      "query_cognition",
      { characterSubjectId: id, at: null },
      `## ${id} 在 最新 的认知\n${fenced({ knows: state.knows })}`,
    ],
    [
      "query_cognition",
      { characterSubjectId: id, at: 0 },
      `## ${id} 在 storyTime 0 的认知\n_暂无认知状态数据（该角色在该 storyTime 前无认知轴 patches）。_`,
    ],
    ["query_cognition_graph", {}, `## storyTime 3 的角色认知图\n${fenced({ [id]: { knows: state.knows } })}`],
    ["query_cognition_graph", { at: 0 }, "storyTime 0 前无角色认知数据。"],
    [
      "build_world_snapshot",
      { ats: [0, 1] },
      `## storyTime 0 世界状态快照（0 subjects）\n_该截断点前无已建立状态。_\n\n## storyTime 1 世界状态快照（1 subjects）\n- ${id}: ${JSON.stringify(state)}`,
    ],
    ["build_world_snapshot", { ats: [] }, ""],
    [
      "build_world_snapshot",
      { projection: "cognition", at: 0 },
      "暂无认知状态数据（storyTime 0 前无 cognitive patches）。",
    ],
    [
      "build_world_snapshot",
      { projection: "presence" },
      `## 最新 在场性预筛信号\n- ${id} @ storyTime 1: fact /knows/信 证据场 s1 ≠ 在场 s2`,
    ],
  ];
  for (const [toolId, params, output] of outputs) expect(await outputOf(toolId, params)).toBe(output);
  // The cognition projection does not take its moment from ats. With ats of 0 it tells the latest
  // state, hence at null and one character, where an at of 0 found none.
  expect((await call("build_world_snapshot", { projection: "cognition", ats: [0] })).metadata).toMatchObject({
    at: null,
    characterCount: 1,
  });
});

it("says what is wrong with a call before it looks for the project, and changes nothing", async () => {
  const refusals: [string, object, string][] = [
    ["query_cognition", {}, "'characterSubjectId' is required (non-empty string — the character subject id)"],
    ["query_cognition", { characterSubjectId: "a", at: -1 }, "query_cognition: 'at' must be non-negative"],
    ["query_cognition_graph", { at: 2.5 }, "query_cognition_graph: 'at' must be an integer storyTime ordinal"],
    ["build_world_snapshot", { ats: [1], at: 1 }, "ats 与 at 互斥（二选一；都缺省 = 取最新）"],
  ];
  for (const [toolId, params, message] of refusals) {
    // The folder home is not a registered project, yet the answer is about the parameters. That
    // shows they are checked first; the valid call to find_world_refs below gets the other refusal
    // from the same folder.
    expect(await call(toolId, params, { projectDir: home })).toEqual({
      title: toolId,
      output: `参数无效: ${message}`,
      metadata: { ok: false, reason: "invalid_params" },
    });
  }
  expect((await call("write_world_events", {})).metadata).toEqual({ ok: false, reason: "invalid_params" });
  expect(await outputOf("query_cognition_graph", {})).toBe("暂无认知状态数据（项目无 world-state patches）。");
  expect(await call("find_world_refs", { subjectId: "a" }, { projectDir: home })).toMatchObject({
    output: "当前项目未注册到数据库，无法访问世界状态。",
    metadata: { reason: "project_not_registered" },
  });

  await write(1, [patch("a", "/x", 1)]);
  // The trigger makes the insertion of patches fail after the first write went through. The second
  // write goes to the same slice, so unless the whole write is undone, the old patch would be lost
  // without a new one.
  ledger.database
    .getDb()
    .exec("CREATE TRIGGER full BEFORE INSERT ON tessary_world_patch BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect(await write(1, [patch("a", "/x", 2)])).toMatchObject({
    output: "写入失败: disk full",
    metadata: { ok: false, reason: "write_failed", error: "disk full" },
  });
  expect(ledger.worldStore.reduceWorldSubject(ledger.projectId, "a").state).toEqual({ x: 1 });
  // The one call belongs to the first write. A write that failed is not announced.
  expect(push).toHaveBeenCalledOnce();
});

it("has written even when no window can be told", async () => {
  push.mockImplementation(() => {
    throw new Error("no window");
  });
  // The notice comes after the write is stored, so a push that throws ends up in the log and does
  // not turn the reply into a failure.
  expect((await write(1, [])).metadata).toMatchObject({ ok: true });
  expect(ledger.entries.at(-1)).toMatchObject({
    err: "no window",
    event: { projectId: ledger.projectId, kind: "slice-written", sliceT: 1 },
  });
  expect(ledger.entries.at(-1)?.event).not.toHaveProperty("subjectIds");
});

const card = (fields: object): AssetCard => assetCardSchema.parse({ type: "character", ...fields });

it("knows the cards behind the names of the prose", async () => {
  // Written before there were any cards.
  await write(1, [patch("柳三娘", "/x", 1)], { subjects: [character("柳三娘")] });
  // 老李 is the name of one card and an alias of another, so it points to neither. 四哥 is an alias of
  // 贺四 alone and does lead to a card.
  const asset_cards = [
    card({ id: "c-he", name: "贺四", basics: { aliases: ["四哥"] } }),
    card({ id: "c-liu", name: "柳三娘" }),
    card({ id: "c-qin", type: "organization", name: "漕帮" }),
    card({ id: "c-li", name: "老李" }),
    card({ id: "c-li2", name: "老李头", basics: { aliases: ["老李"] } }),
  ];
  ledger.projectDocuments.saveProject(ledger.projectDir, { ...createEmptyProjectDocument("长夜"), asset_cards });

  const value = { with: "subject://漕帮", also: "subject://柳三娘" };
  await write(2, [patch("character:四哥", "/x", value), patch("柳三娘", "/y", 2), patch("老李", "/x", 1)], {
    subjects: [character("character:四哥"), character("老李"), { ...character("漕帮"), type: "entity" }],
  });
  await write(3, [patch("贺四", "/z", 3), patch("c-he", "/w", 4)]);
  // The alias, the name and the card's own id all lead to one subject, c-he. References inside
  // values are rewritten as well: 漕帮 becomes c-qin, while 柳三娘, stored before there were cards,
  // keeps her earlier id.
  expect(ledger.worldStore.reduceWorldSubject(ledger.projectId, "c-he").state).toEqual({
    x: { with: "subject://c-qin", also: "subject://character:柳三娘" },
    z: 3,
    w: 4,
  });
  expect(ledger.worldStore.reduceWorldSubject(ledger.projectId, "character:柳三娘").state).toEqual({ x: 1, y: 2 });
  // 柳三娘 gets her sourceCardId without changing her id. 漕帮 came in as a mere entity and takes its
  // type from the card. 老李 stays without a card, as two of them claim the name.
  expect(ledger.worldStore.listWorldSubjects(ledger.projectId)).toEqual([
    { id: "c-he", type: "character", name: "贺四", sourceCardId: "c-he", firstSeenStoryTime: 1 },
    { id: "c-qin", type: "organization", name: "漕帮", sourceCardId: "c-qin", firstSeenStoryTime: 1 },
    { id: "character:柳三娘", type: "character", name: "柳三娘", sourceCardId: "c-liu", firstSeenStoryTime: 1 },
    { id: "character:老李", type: "character", firstSeenStoryTime: 1 },
  ]);

  // The list is never closed, so the project file cannot be parsed. The write has to succeed
  // without any cards.
  writeFileSync(join(ledger.projectDir, "project.yaml"), "novel: [");
  expect((await write(4, [patch("新人", "/x", 1)])).metadata).toMatchObject({ ok: true });
});

it("narrows the patches for the program, and keeps what is too much out of a conversation", async () => {
  const long = "夜".repeat(600_000);
  await write(1, [patch("a", "/x", long), patch("b", "/x", 1), patch("a", "/k", 1, { axis: "cognitive" })]);
  await write(2, [patch("a", "/x", long)], { slice: { id: "ep2:2", episodeId: "ep2" } });
  // An empty sessionId stands for a call by the program, which gets the patches in the metadata.
  // With a session they are left out there, as the undefined entries below show.
  const patchesOf = async (params: object, sessionId = "") => {
    const { metadata } = await call("query_world_slice", { withPatches: true, ...params }, { sessionId });
    return recordsIn(metadata?.slices).map(({ id, patches }) => [
      id,
      patches && recordsIn(patches).map(({ subjectId, path }) => `${subjectId}${path}`),
    ]);
  };
  expect(await patchesOf({ episodeId: "ep1" })).toEqual([["ep1:1", ["a/x", "b/x", "a/k"]]]);
  expect(await patchesOf({ axes: ["cognitive", "factional"] })).toEqual([
    ["ep1:1", ["a/k"]],
    ["ep2:2", []],
  ]);
  // This keeps one patch for each subject, its last, and not one for each path. For a that is /x
  // at 2, so /k disappears too; with at 1 it is /k, which was written after /x in the same slice.
  expect(await patchesOf({ latestOnly: true })).toEqual([
    ["ep1:1", ["b/x"]],
    ["ep2:2", ["a/x"]],
  ]);
  expect(await patchesOf({ latestOnly: true, at: 1 })).toEqual([["ep1:1", ["a/k", "b/x"]]]);
  expect(await patchesOf({}, "s")).toEqual([
    ["ep1:1", undefined],
    ["ep2:2", undefined],
  ]);
  const { output } = await call("query_world_slice", { withPatches: true }, { sessionId: "s" });
  // Two separate limits show here: the long value is replaced by a note in its own line, so that b
  // can still be read, and a closing note says that there were too many patches.
  expect(output).toMatch(/3 patch\(es\)\n {2}- a \/x replace "（太长，.*\n {2}- b \/x replace 1\n.*（补丁太多，.*）$/s);
});

it("shows of many minds those that learnt something last", async () => {
  const learn = (name: string) => patch(name, "/knows/信", "长".repeat(900), { axis: "cognitive" });
  // Ninety entries of 900 characters make over 81,000, more than the 60,000 the answer must stay
  // under. c0 then learns something again at 2, which makes c1 the one that has waited longest and
  // the first to be dropped. The metadata still counts all ninety.
  await write(
    1,
    Array.from({ length: 90 }, (_, place) => learn(`c${place}`)),
  );
  await write(2, [learn("c0")]);
  const { output, metadata } = await call("query_cognition_graph", {});
  expect(output.length).toBeLessThan(60_000);
  expect(output).toMatch(/"c0": .*"c89": /s);
  expect(output).not.toContain('"c1":');
  expect(output).toMatch(/更早的 \d+ 项未列出。可用 query_cognition 查单个角色。/);
  expect(metadata).toMatchObject({ characterCount: 90 });
});

it("tells of a long life what is newest, and all that is not many", async () => {
  // Sixty facts of 2,000 characters cannot all fit. Each group is cut to its newest entries by the
  // same number, so f0 goes and f59 stays, while the single belonging survives although it was
  // written first.
  const knows = Array.from({ length: 60 }, (_, at) => patch("贺四", `/knows/f${at}`, "旧事".repeat(1_000)));
  await write(1, [patch("贺四", "/belongings/灯", "埋在树下"), ...knows], { subjects: [character("贺四")] });
  const output = await outputOf("query_world_state", { subjectId: "character:贺四" });
  expect(output.length).toBeLessThan(60_000);
  expect(output).toMatch(/埋在树下.*f59.*更早的 \d+ 项未列出。可传 attrs/s);
  expect(output).not.toContain('"f0"');
});

it("warns of facts from a chapter that has been rewritten since", async () => {
  await write(1, [patch("贺四", "/belongings/灯", "埋在树下")], { subjects: [character("贺四")] });
  const summary = {} as ChapterStateSummary;
  const row = { episodeId: "ep1", episodeIndex: 0, storyTimeEnd: 1, summary, tokenEstimate: 0, truncated: false };
  // The chapter needs a summary before it can be marked outdated. Until then the answer does not
  // mention ep1.
  ledger.worldStore.upsertChapterSummary(ledger.projectId, { ...row, patchRowidHigh: 1 });
  const ask = () => outputOf("query_world_state", { subjectId: "character:贺四" });
  expect(await ask()).not.toContain("ep1");
  ledger.worldStore.markSummaryOutdated(ledger.projectId, "ep1");
  expect(await ask()).toMatch(/埋在树下.*改写过.*ep1.*chapter_read/s);
});

it("tells a conversation of all subjects, as far as an answer can hold them", async () => {
  const ids = Array.from({ length: 40 }, (_, at) => `灯${at}`);
  const subjects = ids.map((id) => ({ id, type: "prop", firstSeenStoryTime: 1 }));
  const tell = async (length: number, sessionId = "s") => {
    // Each call writes to slice ep1:1 again, so the notes of the previous length are replaced and
    // do not add up.
    await write(
      1,
      ids.map((id) => patch(id, "/note", "亮".repeat(length))),
      { subjects },
    );
    const { metadata, output } = await call("build_world_snapshot", {}, { sessionId });
    const [snapshot] = (metadata?.snapshots ?? []) as WorldStateSnapshot[];
    return { count: snapshot?.subjects.length, output };
  };
  expect((await tell(10)).count).toBe(40);
  // Without a session the snapshot stops at 12 subjects. In a conversation the size of the answer
  // sets the limit.
  expect((await tell(10, "")).count).toBe(12);
  // One that is too long is named, and crowds out no others.
  expect((await tell(3000)).count).toBe(40);
  // At 1,900 characters a note stays below the 2,000 at which a value is swapped for a remark, so
  // it is told in full. Forty of them come to 76,000 and no longer fit, whereas the forty notes of
  // 3,000 above shrank to remarks and did.
  const { count = 0, output } = await tell(1900);
  expect(count).toBeGreaterThan(12);
  expect(output.length).toBeLessThan(60_000);
  expect(output).toContain(`还有 ${40 - count} 个主体未列出。`);
});
