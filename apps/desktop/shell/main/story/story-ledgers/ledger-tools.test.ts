/*
 * Runs the promise, arc and arc audit tools on a planned project and a real database, by calling
 * them as a model would and then reading the stored document. The tests cover how beats are
 * identified and replaced, what refuses a list, how long answers are cut, and how audits are
 * stored. The last test drives the agent's emergence nodes through the same tools. Promises and
 * arcs live in the project document, while the audit summaries are rows in the database.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  createArcEmergenceNode,
  createPromiseEmergenceNode,
  type GenerateFunction,
  logger,
  type RunSnapshot,
  toolRegistry,
} from "@tessary/desktop-agent";
import { episodeOutlinesSchema, promiseRegistrySchema, sceneGraphSchema } from "@tessary/shared-contracts";
import { afterAll, beforeEach, expect, it } from "vitest";
import { z } from "zod";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase } from "../../ground/database/connection";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";
import { createLedgerTools } from "./ledger-tools";

// Keeps the agent's own logging out of the test output.
logger.level = "silent";
const home = mkdtempSync(join(tmpdir(), "ledger-tools-"));
const database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
const projectRepository = createProjectRepository(database);
/**
 * The helper supplies the needs for reading and editing fields; the database and registry are
 * added here, so that the tools and the assertions look at the same rows.
 */
const { projectDir, plan, stored, call, fieldEdits, close } = openPlannedProject((needs) =>
  createLedgerTools({ ...needs, projectRepository, database }),
);

// Starts each test from an empty plan, so no promise or arc carries over. The database is not
// reset: what a test writes there stays for those after it.
beforeEach(() => plan({}));
afterAll(() => {
  database.closeForGood();
  rmSync(home, { recursive: true });
  close();
});

/**
 * Title and summary both derive from the id, so two promises made here with different ids share
 * neither.
 */
const promise = (id: string, more: object = {}) => ({ id, title: id, summary: `${id}的来历`, ...more });
const promiseBeat = (promiseId: string, sceneRef: string, more: object = {}) => ({
  promiseId,
  sceneRef,
  kind: "plant",
  ...more,
});
/**
 * The episode id follows from the index, so arcBeat("line-1", 7) belongs to e7 unless the caller
 * overrides it.
 */
const arcBeat = (arcRef: string, episodeIndex: number, more: object = {}) => ({
  arcRef,
  arcKind: "line",
  action: "advance",
  episodeId: `e${episodeIndex}`,
  episodeIndex,
  ...more,
});
/**
 * With autoApply the actions are written at once. A call without it yields a patch to confirm.
 */
const apply = (toolId: string, ...actions: object[]) => call(toolId, { actions, autoApply: true });
const addBeats = (...beats: object[]) => beats.map((beat) => ({ type: "add_beat", beat }));

it("keeps one beat of a promise a scene, and reads its status from them", async () => {
  const statusOf = () => stored()?.promise_registry?.promises.map(({ status }) => status);
  expect(await call("query_promise", {})).toMatchObject({ output: "项目尚未登记 Promise（promise_registry 为空）。" });
  const payoff = promiseBeat("灯", "s2", { kind: "payoff", episodeId: "e2" });
  // The payoff is sent twice on purpose. Both copies name promise 灯 and scene s2, so they end as
  // one beat, and with the first beat at s1 the count is 2.
  const added = await apply(
    "promise_ledger_update",
    { type: "add_promise", promise: promise("灯"), firstBeat: { sceneRef: "s1", kind: "plant", episodeId: "e1" } },
    { type: "add_promise", promise: promise("锁") },
    ...addBeats(payoff, payoff),
  );
  expect(added).toEqual({
    title: "promise_ledger_update",
    output: "Promise 台账已生效（2 条 Promise、2 条节拍，已写入项目设定）。",
    metadata: { ok: true, applied: true, promiseCount: 2, beatCount: 2 },
  });
  // 灯 is fulfilled because it has a payoff beat; 锁 has no beats and stays open.
  expect(statusOf()).toEqual(["fulfilled", "open"]);
  // An empty sceneId counts as no filter, so e2 alone selects the beat.
  expect(await call("query_promise", { episodeId: "e2", sceneId: "" })).toMatchObject({
    title: "query_promise (1 promise(s), 1 beat(s))",
    metadata: { promises: [{ id: "灯" }], beats: [{ id: "灯::s2" }] },
  });
  // A sceneId of the wrong type is ignored too, and the label names just the filter that was used.
  expect(await call("query_promise", { episodeId: "e3", sceneId: 7 })).toMatchObject({
    output: "未找到匹配的 Promise（filter: episodeId=e3）。",
    metadata: { ok: true, promiseCount: 0, beats: [] },
  });

  // Without autoApply the removal is only proposed. Its patch also sets the status back to open,
  // since the payoff that fulfilled the promise would be gone.
  const proposed = await call("promise_ledger_update", { actions: [{ type: "remove_beat", beatId: "灯::s2" }] });
  expect(proposed).toMatchObject({
    output: "Promise 台账更新已备好：调整后共 2 条 Promise、1 条节拍。请在补丁面板审阅——确认后写入项目设定。",
    metadata: {
      type: "field_patch",
      field: "promise_registry",
      fieldVersion: 2,
      data: [{ path: ["promises", { id: "灯" }, "status"], value: "open" }, { path: ["beats", { id: "灯::s2" }] }],
    },
  });
  // The proposal has changed nothing in the store yet; the call after it does.
  expect(statusOf()).toEqual(["fulfilled", "open"]);
  await apply("promise_ledger_update", { type: "remove_beat", beatId: "灯::s2" });
  expect(statusOf()).toEqual(["open", "open"]);
});

it("refuses a whole list for one wrong action", async () => {
  // The second beat lacks sceneRef and kind. The first is complete but is refused along with it.
  expect(await apply("promise_ledger_update", ...addBeats(promiseBeat("灯", "s1"), { promiseId: "灯" }))).toMatchObject(
    {
      title: "promise_ledger_update",
      output: expect.stringMatching(/^Promise 台账更新被拒：操作格式无效（.+）。可用操作为 add_promise/),
    },
  );
  // A grounding of one space counts as none, and a close beat needs one.
  const blank = arcBeat("line-1", 1, { action: "close", grounding: " " });
  expect(await apply("arc_ledger_update", ...addBeats(arcBeat("line-1", 1), blank))).toMatchObject({
    title: "arc_ledger_update",
    output: expect.stringMatching(/^弧节拍更新被拒：操作格式无效（.*close beat 必须带正文原句 grounding/),
  });
  // The valid arc beat that came before the blank one was not stored either.
  expect(stored()).not.toHaveProperty("arc_registry");
});

it("answers the latest 200 beats of the arcs", async () => {
  // The beats go in from 249 down to 0, so the order of the answer can't come from the order of
  // insertion.
  await apply("arc_ledger_update", ...addBeats(...Array.from({ length: 250 }, (_, at) => arcBeat("line-1", 249 - at))));
  // Same arc, episode and action as a stored beat, under another id. It replaces that beat and
  // takes its id: were it a 251st beat, the window would start at 51 and not at 50.
  await apply("arc_ledger_update", ...addBeats(arcBeat("line-1", 249, { id: "other", note: "灯灭了" })));
  const { title, metadata } = await call("query_arc", {});
  expect(title).toBe("query_arc (200 beat(s)，最近 200 条)");
  expect(metadata).toMatchObject({ beatCount: 200, truncated: true });
  const beats = z.array(z.looseObject({ episodeIndex: z.number() })).parse(metadata?.beats);
  expect([beats[0]?.episodeIndex, beats.at(-1)]).toMatchObject([50, { id: "line-1::e249::advance", note: "灯灭了" }]);
  // The label follows the order of the parsed filters, which is not the order in which the call
  // gives them.
  expect(await call("query_arc", { arcRef: "line-2", episodeId: "e1" })).toMatchObject({
    output: "未找到匹配的弧节拍（filter: episodeId=e1 / arcRef=line-2）。",
  });
  // Unlike query_promise, this query refuses an empty filter instead of ignoring it.
  expect(await call("query_arc", { arcRef: "" })).toMatchObject({
    output: expect.stringMatching(/^参数无效: /),
    metadata: { ok: false, reason: "invalid_params" },
  });
});

it("tells of the arcs by where their chapters stand now", async () => {
  await apply("arc_ledger_update", ...addBeats(...[0, 1, 2].map((at) => arcBeat("line-1", at))));
  // The outline now has e2 at 0 and e0 at 1, and e1 is gone. The stored beats still say 0, 1 and
  // 2.
  const episode_outlines = episodeOutlinesSchema.parse(["e2", "e0"].map((id, index) => ({ id, index, title: id })));
  // The plan is replaced as a whole, so the registry has to be carried over by hand.
  plan({ arc_registry: stored()?.arc_registry, episode_outlines });
  const places = async () => {
    const beats = z.array(z.looseObject({})).parse((await call("query_arc", {})).metadata?.beats);
    return beats.map(({ episodeId, episodeIndex }) => [episodeId, episodeIndex]);
  };
  expect(await places()).toEqual([
    ["e2", 0],
    ["e0", 1],
  ]);
  // A beat's id holds its episode's id and not the index, so it can still be removed after the
  // episode has moved.
  await apply("arc_ledger_update", { type: "remove_beat", beatId: "line-1::e2::advance" });
  expect(await places()).toEqual([["e0", 1]]);
});

it("writes no promise over another one that has its id, and no beat over that of another scene", async () => {
  // A beat under an id of its own instead of 灯::s1, so that later actions can try to claim b1.
  const own = promiseBeat("灯", "s1", { id: "b1", note: "作者写的" });
  await apply("promise_ledger_update", { type: "add_promise", promise: promise("灯") }, ...addBeats(own));
  const before = stored()?.promise_registry?.promises;
  // Shares the id but neither title nor summary, so it counts as another promise and is refused.
  // The message names the stored title.
  const another = { id: "灯", title: "断剑", summary: "另一半在谁手里" };
  expect((await apply("promise_ledger_update", { type: "add_promise", promise: another })).output).toMatch(
    /"灯"（灯）/,
  );
  expect(stored()?.promise_registry?.promises).toEqual(before);

  // Only the title differs here, so this is an edit of the stored promise and goes through.
  const renamed = { ...promise("灯"), title: "灯塔" };
  // b1 already belongs to the beat at s1. This one is stored as 灯::s2, and the note on the first
  // survives.
  const beat = promiseBeat("灯", "s2", { id: "b1" });
  await apply("promise_ledger_update", { type: "add_promise", promise: renamed }, ...addBeats(beat));
  expect(stored()?.promise_registry).toMatchObject({
    promises: [{ title: "灯塔" }],
    beats: [own, { id: "灯::s2", sceneRef: "s2" }],
  });
  // A first beat takes its promise from the action around it, so promiseId is stripped. Its claim
  // to b1 fails in the same way and gives 断剑::s3.
  const { promiseId: _, ...firstBeat } = promiseBeat("断剑", "s3", { id: "b1" });
  await apply("promise_ledger_update", { type: "add_promise", promise: promise("断剑"), firstBeat });
  expect(stored()?.promise_registry?.beats).toMatchObject([own, {}, { id: "断剑::s3" }]);
});

it("shows a model the promises that the story dealt with last", async () => {
  const ids = Array.from({ length: 400 }, (_, at) => `灯${at}`);
  // Story time rises with the index while the chapter falls, so the two orders are opposed. 灯0 is
  // in chapter 400 and is read last; an answer sorted by story time would keep the wrong end.
  const scene = (id: string, at: number) => ({ id, storyTime: at, presentationOrder: { chapter: 400 - at, pos: 0 } });
  plan({
    promise_registry: promiseRegistrySchema.parse({
      promises: ids.map((id) => promise(id)),
      beats: ids.map((id) => ({ ...promiseBeat(id, id), id })),
    }),
    scene_graph: sceneGraphSchema.parse({ nodes: ids.map(scene) }),
  });
  const { output, metadata } = await call("query_promise", {});
  // The limit on length applies to the text alone; the metadata still carries all 400.
  expect(metadata).toMatchObject({ promiseCount: 400, beats: { length: 400 } });
  expect(output.length).toBeLessThanOrEqual(60_000);
  // The note about what was left out follows the JSON, and has to be split off before parsing.
  const [json = "", note] = output.split("\n（");
  const shown = JSON.parse(json);
  // The promises shown are the first ids, which are the ones read last. Within the answer they
  // keep the order of the registry.
  expect(shown.promises.map(({ id }: { id: string }) => id)).toEqual(ids.slice(0, shown.promises.length));
  expect(shown.beats).toHaveLength(shown.promises.length);
  expect(note).toContain(`更早的 ${400 - shown.promises.length} 项未列出。可传 sceneId 或 episodeId 缩小范围。`);

  // Leaves one promise open out of 400. The whole is too long for one answer, so the 399 that are
  // settled are counted in the note instead of listed.
  const kept = ids.map((id, at) => (at === 7 ? promise(id) : { ...promise(id), status: "abandoned" }));
  plan({
    promise_registry: promiseRegistrySchema.parse({
      promises: kept,
      beats: ids.map((id) => ({ ...promiseBeat(id, id), id })),
    }),
  });
  const [owed = "", rest] = (await call("query_promise", {})).output.split("\n（");
  expect(JSON.parse(owed).promises).toMatchObject([{ id: "灯7" }]);
  expect(rest).toContain("另有 399 条已了结");
});

it("records the audits of arcs, and lists the latest of each", async () => {
  // Each span starts at 3, so the audits below differ only in where they end.
  const span = (toEpisodeIndex: number) => ({ fromEpisodeIndex: 3, toEpisodeIndex });
  const stagnation = (toEpisodeIndex: number, more: object = {}) =>
    call("record_arc_audit", {
      auditKind: "stagnation",
      result: { arcRef: "line-1", arcKind: "line", span: span(toEpisodeIndex), ...more },
    });
  // A closure audit for an arc of kind line is refused for its kind, before the missing project
  // comes up.
  const closure = { auditKind: "closure", result: { arcRef: "line-1", arcKind: "line", span: span(8) } };
  expect(await call("record_arc_audit", closure)).toMatchObject({ metadata: { reason: "kind_mismatch" } });
  expect(await stagnation(8)).toMatchObject({
    output: "当前项目未注册到数据库，无法记录弧审摘要。",
    metadata: { ok: false, reason: "project_not_registered" },
  });

  // From here on the project is registered, so audits can be stored.
  const { projectId } = projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: projectDir });
  expect(await call("query_arc_summary", { arcRef: "line-1" })).toMatchObject({
    output: "弧「line-1」尚无已物化的弧审摘要（卷弧闭合大审 / 停滞专注审触发后落 tessary_arc_summary）。",
  });
  // Three audits end at 12, 8 and 12 again. The third replaces the first, which leaves the rows 8
  // and 12 checked below.
  await stagnation(12);
  await stagnation(8);
  expect(await stagnation(12, { degraded: true, junk: 1 })).toMatchObject({
    output: "弧审摘要已记录（line-1〔line/stagnation〕span #3-#12，findings 0，degraded）。",
    metadata: { ok: true, arcRef: "line-1", auditKind: "stagnation", findingsCount: 0 },
  });
  const rows = database.getDb().prepare("SELECT to_episode_index FROM tessary_arc_summary").pluck();
  expect(rows.all()).toEqual([8, 12]);
  // Inserted past the tool to get a row whose result is an array and so can't be read as an audit.
  database
    .getDb()
    .prepare(
      `INSERT INTO tessary_arc_summary (project_id, arc_ref, arc_kind, audit_kind, from_episode_index,
         to_episode_index, result) VALUES (?, 'phase-1', 'volume', 'closure', 0, 9, '[]')`,
    )
    .run(projectId);
  const { output, metadata } = await call("query_arc_summary", {});
  // Each arc is listed once, with line-1 at its span up to 12. The damaged row still appears, with
  // a question mark for its findings.
  expect(output).toMatch(
    /^## 弧审摘要\n- line-1〔line\/stagnation〕span #3-#12 — findings 0（≈\d+ tokens；⚠ degraded（大审 parse 失败，findings 空非真无发现））\n- phase-1〔volume\/closure〕span #0-#9 — findings \?（≈0 tokens；⚠ result JSON 损坏）\n\{.*"degraded":true\}$/,
  );
  expect(metadata).toMatchObject({ count: 2, summaries: [{ result: { degraded: true } }, { corruptPayload: true }] });
});

it("takes a chapter twice without anything doubling, and says why a locked ledger kept nothing", async () => {
  // The nodes find their tools through toolRegistry, so the handlers under test are registered
  // there under their own ids.
  for (const id of ["query_promise", "promise_ledger_update", "query_arc", "arc_ledger_update"]) {
    const execute = (params: unknown) => call(id, params);
    toolRegistry.register({ id, class: "read", description: "", parameters: z.object({}), execute });
  }
  const value = { objective: "灯是空的", reader_perceived: "灯亮着" };
  const patch = {
    subjectId: "灯",
    path: "/knows/灯",
    op: "replace",
    axis: "cognitive",
    source: "derived",
    storyTime: 1,
    value,
  };
  // Answers with one fixed patch, so the nodes can run without a world being built.
  const execute = async () => ({ title: "", output: "", metadata: { slices: [{ patches: [patch] }] } });
  toolRegistry.register({ id: "query_world_slice", class: "read", description: "", parameters: z.object({}), execute });

  const artifacts = {
    chapter_brief_input: { episodeId: "e1" },
    episode_outlines: [{ id: "e1", index: 0 }],
    "draft.initial": { text: "灯灭了。" },
    scene_graph: { nodes: [], lines: [{ id: "line-1", name: "灯" }] },
  };
  const run = { projectPath: projectDir, artifacts } as unknown as RunSnapshot;
  // The model's reply is fixed to the given actions, which makes each run repeatable.
  const nodeWith = (create: typeof createArcEmergenceNode, actions: object[]) => {
    const generate: GenerateFunction = async () => ({ content: JSON.stringify({ actions }), finishReason: "stop" });
    return () => create({ generate }).run({ requirement: "", run });
  };
  const firstBeat = { sceneRef: "s1", kind: "plant" };
  // The arc beats claim e7 and e8, yet the chapter is e1 at index 0. Both are stored for e1, where
  // they share arc and action and so become one beat.
  const nodes = [
    nodeWith(createPromiseEmergenceNode, [{ type: "add_promise", promise: promise("灯"), firstBeat }]),
    nodeWith(createArcEmergenceNode, addBeats(arcBeat("line-1", 7), arcBeat("line-1", 8))),
  ];
  // Both nodes run twice; the second round has to leave the same single promise and beats.
  for (const readBack of [...nodes, ...nodes]) expect(await readBack()).toMatchObject({ artifact: { applied: true } });
  expect(stored()).toMatchObject({
    promise_registry: { promises: [{ id: "灯" }], beats: [{ id: "灯::s1" }] },
    arc_registry: { beats: [{ id: "line-1::e1::advance", episodeIndex: 0 }] },
  });

  // Cleared before the locks go on, so the nodes again have something to add.
  plan({});
  fieldEdits.toggleFieldLock(projectDir, "promise_registry");
  fieldEdits.toggleFieldLock(projectDir, "arc_registry");
  for (const readBack of nodes) {
    const { artifact } = await readBack();
    expect(artifact).toMatchObject({
      writeError: expect.stringMatching(/自动生效失败：.+涌现登记的操作已产出但未落盘/),
    });
    // A failed write must not look applied; the node reports it in writeError, together with the
    // tool's hint, and does not throw.
    expect(artifact).not.toHaveProperty("applied");
  }
});
