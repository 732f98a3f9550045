/*
 * Runs the field update and read tools as a model would call them, by tool id and with plain
 * arguments, and checks both the reply and what the project then holds. One project serves all
 * tests: it is given an empty plan before each of them and closed after the last. Within a test
 * the calls build on each other's writes, so their order matters. Calls made through apply write
 * at once, while a change sent without autoApply comes back as a patch and leaves the stored plan
 * as it was.
 */
import { emotionCurveSchema, episodeOutlineSchema, growthCurveSchema } from "@tessary/shared-contracts";
import { afterAll, beforeEach, expect, it } from "vitest";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { createFieldUpdateTools } from "./field-update-tools";

const { projectDir, plan, stored, call, fieldEdits, close } = openPlannedProject(createFieldUpdateTools);
/**
 * Gathers its arguments into one list, so several actions passed together are a single batch, not
 * several calls.
 */
const apply = (toolId: string, ...actions: object[]) => call(toolId, { actions, autoApply: true });

beforeEach(() => plan({}));
afterAll(close);

it("writes growth arcs and curve points into a plan that has none", async () => {
  const arc = { character_id: "lin", start_state: "畏光", desire: "找到灯塔" };
  const grown = await apply(
    "growth_curve_update",
    { op: "add_curve", curve: arc },
    { op: "update_curve", character_id: "lin", patch: { end_state: "守灯人" } },
    { op: "update_curve", character_id: "nobody", patch: {} },
    { op: "remove_curve", character_id: "su" },
  );
  // Four operations leave one arc. The patch for lin finds the arc added just before it in the
  // same list, while nobody and su match nothing. Each operation still gets its line, and the
  // removal that missed is also named at the end.
  expect(grown).toMatchObject({
    output:
      "角色成长弧已生效（4 项操作 → 调整后共 1 条弧，已写入项目设定）。\n+ 弧 lin（找到灯塔）\n~ 弧 lin（end_state）\n~ 弧 nobody（无字段）\n- 弧 su\n没有找到「su」，已跳过对它的移除。",
    metadata: { ok: true, applied: true, curveCount: 1, summary: "角色成长弧 · 4 项操作已生效（自动应用）" },
  });
  // An update of a point that does not exist yet creates it, and with it the curve, whose unit and
  // empty risks are filled in.
  const paced = await apply("pacing_curve_update", { op: "update_point", point: { refId: "e1", intensity: 7 } });
  expect(paced).toMatchObject({ output: expect.stringMatching(/\nupdate_point e1$/), metadata: { pointCount: 1 } });
  expect(stored()).toMatchObject({
    growth_curve: [{ ...arc, end_state: "守灯人" }],
    pacing_curve: { unit: "episode", points: [{ refId: "e1", intensity: 7 }], risks: [] },
  });
  const points = [
    { refId: "e1", intensity: 7, note: "给读者喘口气" },
    { refId: "e1", intensity: 4 },
  ];
  await apply("pacing_curve_update", ...points.map((point) => ({ op: "update_point", point })));
  // The second update says nothing of the note, so the note of the first survives and only the
  // intensity falls from 7 to 4. This holds within one list, because each action sees the result
  // of the one before.
  expect(stored()?.pacing_curve?.points).toEqual([{ ...points[0], intensity: 4 }]);
});

it("reads back what is planned for a scene", async () => {
  // Reading a field that was never filled is a success with no entries, not an error.
  expect(await call("info_release_map_read", {})).toMatchObject({
    output: "项目尚未填写信息释放计划（info_release_map 为空）。",
    metadata: { ok: true, count: 0, entries: [] },
  });
  const entry = { id: "r1", sceneRef: "s1", episodeId: "e1", reveal: ["灯是空的"] };
  const other = { id: "r2", sceneRef: "s2", episodeId: "e1" };
  await apply("info_release_map_update", { op: "add_entry", entry }, { op: "add_entry", entry: other });
  // Reuses the id r1 for another scene. The refusal must name the scene that holds the id, so that
  // the model can see what it would have overwritten.
  const taken = { op: "add_entry", entry: { ...other, id: "r1" } };
  expect((await apply("info_release_map_update", taken)).output).toContain('"r1"（场景 s1）');
  // An empty episodeId counts as no filter; taken literally it would match nothing, since r1
  // belongs to e1.
  expect(await call("info_release_map_read", { sceneId: "s1", episodeId: "" })).toEqual({
    title: "info_release_map_read (1)",
    output: JSON.stringify({ entries: [entry] }, null, 2),
    metadata: { ok: true, count: 1, entries: [entry] },
  });
  // Both filters must hold: r1 is in scene s1, but its episode is e1.
  expect(await call("info_release_map_read", { sceneId: "s1", episodeId: "e2" })).toMatchObject({
    output: "未找到匹配的信息释放计划条目（filter: sceneId=s1 / episodeId=e2）。",
  });
  const more = [{ notes: "灯要先亮" }, { withhold: ["谁点的灯"] }];
  // Each update brings the id, the scene and one member. The entry must end up with both new
  // members and its old reveal, so neither update may replace it whole.
  const updates = more.map((members) => ({ op: "update_entry", entry: { id: "r1", sceneRef: "s1", ...members } }));
  await apply("info_release_map_update", ...updates);
  expect(stored()?.info_release_map?.entries).toEqual([{ ...entry, ...more[0], ...more[1] }, other]);
  await apply("emotion_curve_update", { op: "add_point", point: { refId: "s1", sceneMood: "惊惧" } });
  // A sceneId that is a number is ignored rather than refused, so the one point comes back
  // although its refId is s1.
  expect(await call("emotion_curve_read", { sceneId: 3 })).toMatchObject({
    title: "emotion_curve_read (1)",
    metadata: { points: [{ refId: "s1", sceneMood: "惊惧" }] },
  });
  expect(stored()?.emotion_curve?.unit).toBe("scene");
});

it("shows the model the scenes read last when all would fill its window", async () => {
  // 400 scenes with 300 characters of summary make 120,000 characters, twice the limit checked
  // below; the notes on the curve come to the same.
  const count = 400;
  const ids = Array.from({ length: count }, (_, number) => `s${number}`);
  // Stored against the order of reading, as when the beginning was planned last.
  const nodes = ids.map((id, number) => ({
    id,
    episodeId: `e${number}`,
    storyTime: 0,
    lineTags: ["main"],
    role: "normal" as const,
    summary: "雨".repeat(300),
    presentationOrder: { chapter: count - number, pos: 0 },
  }));
  // Chains the scenes one after another. Since the list starts at s1, position 0 runs from s0 to
  // s1, and position 199 from s199 to s200.
  const edges = ids.slice(1).map((to, number) => ({ id: `to-${to}`, from: `s${number}`, to, type: "CAUSAL" as const }));
  const points = ids.map((refId) => ({ refId, characters: [], note: "雨".repeat(300) }));
  // The curve has no order of reading of its own; that comes from the scene graph written next,
  // where s0 stands in chapter 400 and s399 in chapter 1.
  plan({ emotion_curve: emotionCurveSchema.parse({ unit: "scene", points }) });
  await apply(
    "scene_graph_update",
    { op: "add_line", line: { id: "main", name: "主线" } },
    ...nodes.map((scene) => ({ op: "add_scene", scene })),
    ...edges.map((edge) => ({ op: "add_edge", edge })),
  );

  const graph = await call("scene_graph_read", {});
  const feelings = await call("emotion_curve_read", {});
  for (const { output } of [graph, feelings]) {
    expect(output.length).toBeLessThan(60_000);
    // What is kept is the end of the story as read, not the end of the stored list: s0 is stored
    // first but read last.
    expect(output).toMatch(/"s0"/);
    expect(output).not.toMatch(/"s399"/);
    expect(output).toMatch(/更早的 \d+ 项未列出。可传 /);
  }
  // The metadata still counts all 400 points, though the text shows fewer.
  expect(feelings.metadata).toMatchObject({ count });
  expect(graph.output).toContain('"主线"');

  // Episode e200 tells only s200, yet its direct neighbours come along with the two edges that
  // join them. The reply is pure JSON here because the episode has no outline yet.
  const around = JSON.parse((await call("scene_graph_read", { episodeId: "e200" })).output);
  expect(around.nodes.map(({ id }: { id: string }) => id)).toEqual(["s199", "s200", "s201"]);
  expect(around.edges).toEqual(edges.slice(199, 201));
  expect(around.lines).toHaveLength(1);
  await apply("episode_outlines_update", { op: "add_episode", episode: { id: "e200", index: 199, title: "靠岸" } });
  // Once the episode is planned, its outline is put into the same reply, which is why this one is
  // matched as text and not parsed.
  expect((await call("scene_graph_read", { episodeId: "e200" })).output).toMatch(/这一集的大纲：.+"title":"靠岸"/);
});

it("writes the scene graph only when it changes", async () => {
  const scene = { id: "s1", title: "灯塔" };
  const noChange = { ok: true, applied: false, reason: "no_change" };
  expect(await call("scene_graph_read", {})).toMatchObject({ output: "项目尚未建立场景结构（scene_graph 为空）。" });
  expect((await apply("scene_graph_update")).metadata).toEqual(noChange);
  // An empty list must not leave an empty graph behind in a plan that had none.
  expect(stored()?.scene_graph).toBeUndefined();
  expect(await apply("scene_graph_update", { op: "add_scene", scene })).toMatchObject({
    output: "场景结构已生效（1 场、0 边、0 线，已写入项目设定）。",
    metadata: { applied: true, data: { nodes: [{ ...scene, storyTime: 0 }] }, sceneCount: 1 },
  });
  // Sending the stored scene again changes nothing, so the version stays at 1 instead of rising
  // with each call.
  expect((await apply("scene_graph_update", { op: "update_scene", scene })).metadata).toEqual(noChange);
  expect(stored()?.field_metadata?.scene_graph?.version).toBe(1);

  // An edge without ends gets past the check of the single action and fails when the resulting
  // graph is validated; the message gives the path of the missing member.
  const half = await apply("scene_graph_update", { op: "add_edge", edge: { id: "half" } });
  expect(half.output).toMatch(/^场景结构更新被拒：投影后的结构数据校验失败（edges\.0\.from/);
  // Arguments without any actions are treated like an empty list by these two tools, whereas the
  // decisions tool refuses an empty list.
  for (const tool of ["scene_graph_update", "info_release_map_update"]) {
    expect((await call(tool, {})).metadata).toEqual(noChange);
  }
});

it("writes no scene, edge or line over another one that has its id", async () => {
  const scene = (id: string, title?: string, more = {}) => ({ op: "add_scene", scene: { id, title, ...more } });
  const edge = (id: string, from: string, to: string) => ({ op: "add_edge", edge: { id, from, to, type: "CAUSAL" } });
  const line = (name: string) => ({ op: "add_line", line: { id: "l1", name } });
  await apply("scene_graph_update", scene("s1", "渡口"), scene("s2", "枯井"), edge("e1", "s1", "s2"), line("密信"));
  const before = stored()?.scene_graph;
  // Reuses three ids for other content. One refusal names the present holder of each, and none of
  // the three is written.
  const { output } = await apply("scene_graph_update", scene("s1", "雪夜"), edge("e1", "s2", "s3"), line("老秦的船"));
  expect(output).toMatch(/"s1"（渡口）、"e1"（s1 → s2）、"l1"（密信）/);
  expect(stored()?.scene_graph).toEqual(before);

  // Removing an edge first frees its id, so the same list can add it again with its ends swapped.
  const replaced = [{ op: "remove_edge", id: "e1" }, edge("e1", "s2", "s1")];
  // This add repeats the stored title of s1 and brings a summary. It is taken as the same scene
  // and fills it in, unlike the add above with a different title.
  await apply("scene_graph_update", scene("s1", "渡口", { summary: "船不渡生人" }), ...replaced);
  expect(stored()?.scene_graph).toMatchObject({
    nodes: [{ title: "渡口", summary: "船不渡生人" }, {}],
    edges: [{ from: "s2" }],
  });

  await apply("scene_graph_update", { op: "update_scene", scene: { id: "s1", lineTags: ["l1", "side"] } });
  // Removals clean up after themselves: edge e1 goes with its scene s2, and the tag l1 goes with
  // its line. The tag side stays, though no line has that id.
  await apply("scene_graph_update", { op: "remove_scene", id: "s2" }, { op: "remove_line", id: "l1" });
  expect(stored()?.scene_graph).toMatchObject({ nodes: [{ id: "s1", lineTags: ["side"] }], edges: [], lines: [] });
});

it("puts a scene last in the chapter that tells it, unless its place is given", async () => {
  const episodes = [0, 1, 2].map((index) => episodeOutlineSchema.parse({ id: `e${index}`, index, title: "章" }));
  plan({ episode_outlines: episodes });
  const add = (id: string, episodeId: string, more = {}) => ({ op: "add_scene", scene: { id, episodeId, ...more } });
  const at = (chapter: number, pos: number) => ({ presentationOrder: { chapter, pos } });
  await apply("scene_graph_update", add("a", "e1", { storyTime: 40, ...at(1, 3) }), add("b", "e1"), add("c", "e2"));
  const places = () =>
    stored()?.scene_graph?.nodes.map(({ id, storyTime, presentationOrder: { chapter, pos } }) =>
      [id, storyTime, chapter, pos].join(" "),
    );
  // Scene b follows a in chapter 1, at 3 + 1 = 4, and takes over its story time. Scene c opens
  // chapter 2 at 0, with the time of the last scene before it.
  expect(places()).toEqual(["a 40 1 3", "b 40 1 4", "c 40 2 0"]);
  const move = (id: string, episodeId: string) => ({ op: "update_scene", scene: { id, episodeId } });
  await apply("scene_graph_update", move("a", "e2"), move("b", "e1"), { op: "add_scene", scene: { id: "d" } });
  // Scene a leaves chapter 1 and comes after c, keeping its own time. Scene b is already in the
  // chapter it is sent to and does not move. Scene d names no episode, so it gets no place.
  expect(places()).toEqual(["a 40 2 1", "b 40 1 4", "c 40 2 0", "d 0 0 0"]);
  await apply("scene_graph_update", move("d", "e1"));
  // Scene d had only zeros and no episode, which counts as having no place; it therefore takes its
  // time from b as well as the position after it.
  expect(places()?.at(-1)).toBe("d 40 1 5");

  const inserted = episodeOutlineSchema.parse({ id: "new", index: 1, title: "章" });
  // Moves e1 to 2 and e2 to 3 in the same list that puts the new episode at 1, since on their own
  // these steps could collide.
  const later = ["e1", "e2"].map((episodeId, at) => ({ op: "update_episode", episodeId, patch: { index: at + 2 } }));
  await apply("episode_outlines_update", ...later, { op: "add_episode", episode: inserted });
  await apply("scene_graph_update", add("e", "new"));
  // The stored scenes of e1 still say chapter 1, but count as chapter 2 by now. Without that, e
  // would land behind them at position 6 instead of opening its chapter at 0.
  expect(places()?.at(-1)).toBe("e 0 1 0");
});

it("branches off from the stored scenes, not from those of the same list", async () => {
  const scene = (id: string) => ({ op: "add_scene", scene: { id, lineTags: ["main"] } });
  const edge = (from: string, to: string) => ({
    op: "add_edge",
    edge: { id: `${from}-${to}`, from, to, type: "CAUSAL" },
  });
  await apply("scene_graph_update", scene("fork"), scene("a"), edge("fork", "a"));
  const fork = { op: "fork_branch", fork_from_scene_id: "fork", branch_line_id: "if" };
  // The fork comes last in the list, after b has been added behind a. Only a is stored downstream
  // of the fork by then, so a__if is the only copy and there is no b__if.
  await apply("scene_graph_update", scene("b"), edge("a", "b"), fork);
  expect(stored()?.scene_graph?.nodes.map(({ id }) => id)).toEqual(["fork", "a", "b", "a__if"]);
});

it("warns of what points at a removed episode or a missing phase, and refuses ids that are taken", async () => {
  const episode = (id: string, phase_ref?: string) => ({
    id,
    index: Number(id.slice(1)),
    title: `第${id}集`,
    phase_ref,
  });
  const add = (id: string, phase?: string) => ({ op: "add_episode", episode: episode(id, phase) });
  const remove = (episodeId: string) => ({ op: "remove_episode", episodeId });
  const turning_points = [{ turning_point: "灯灭", linked_episode_ids: ["e1"] }];
  plan({
    episode_outlines: [episodeOutlineSchema.parse(episode("e1"))],
    growth_curve: [growthCurveSchema.parse({ character_id: "lin", start_state: "畏光", turning_points })],
  });
  // Six scenes, one more than the five that a warning lists by name, so that the shortened form is
  // tested too.
  const scenes = Array.from({ length: 6 }, (_, at) => ({ op: "add_scene", scene: { id: `s${at}`, episodeId: "e1" } }));
  await apply("scene_graph_update", ...scenes);

  const refused = async (...actions: object[]) => (await apply("episode_outlines_update", ...actions)).output;
  expect(await refused(add("e1"))).toMatch(/^集纲更新被拒：add_episode 的 id "e1" 已存在。/);
  expect(await refused(add("e2"), add("e2"))).toMatch(
    /同一批次内有 2 条 add_episode 使用了同一 id "e2"（未应用任何操作）/,
  );
  // Its id is new but its index is that of e1, so only the check of places can refuse it.
  const between = { op: "add_episode", episode: { ...episode("e5"), index: 1 } };
  expect(await refused(between)).toMatch(/一个 index 只能有一集（index 1：e1「第e1集」、e5「第e5集」）.*从 2 编起/);
  expect(stored()?.episode_outlines).toHaveLength(1);

  // Removes e1 and adds it back in one list, which is allowed. Its references are reported all the
  // same, the unknown id none brings no warning, and e1 moves behind e2.
  const replaced = await apply("episode_outlines_update", add("e2", "p9"), remove("e1"), add("e1"), remove("none"));
  expect(replaced.metadata).toMatchObject({
    episodeCount: 2,
    phaseWarnings: [{ episodeId: "e2", phaseRef: "p9" }],
    episodeRemovalWarnings: [
      {
        episodeId: "e1",
        references: ["scene_graph 6 场（s0、s1、s2、s3、s4 等 6 个）", "growth_curve 转折点 1 个角色（lin）"],
      },
    ],
  });
  expect(replaced.output).toContain('后续补挂）：e2→"p9"。这些 phase_ref');
  expect(stored()?.episode_outlines?.map(({ id }) => id)).toEqual(["e2", "e1"]);
  // Null in a patch clears the reference; were it kept as a value, it would be reported as a
  // missing phase.
  const update = { op: "update_episode", episodeId: "e2", patch: { phase_ref: null } };
  expect((await apply("episode_outlines_update", update)).metadata).toMatchObject({ phaseWarnings: [] });
});

it("changes the named values of the brief, and points to the tool for the others", async () => {
  const brief = (updates: unknown, autoApply = true) => call("creative_brief_update", { updates, autoApply });
  // A field that belongs to another tool is not written here; the reply names the tool that takes
  // it.
  const skipped = await brief({ genre_tags: ["悬疑"] });
  expect(skipped).toMatchObject({
    title: "creative_brief_update",
    output: expect.stringMatching(/^创作简报更新已跳过.*注意：genre_tags 属于 genre_contract_update 工具的领地/),
  });
  // A blank tone is passed over: it is missing from the updated fields, while the other two are
  // written.
  expect(await brief({ genre: "悬疑", tone: " ", taboos: ["穿越"] })).toMatchObject({
    output: "创作简报已直接生效（本次更新字段：genre, taboos；版本号随之更新）。",
    metadata: { ok: true, applied: true, updatedFields: ["genre", "taboos"] },
  });
  // Whoever meant to add to the list learns that it was replaced.
  expect((await brief({ taboos: ["系统"] })).output).toMatch(/原有的「穿越」不在新的列表里/);
  expect(stored()?.creative_brief).toMatchObject({ genre: "悬疑", taboos: ["系统"], rawRequirement: "" });
  expect((await brief({ genre: null })).output).toMatch(/数据校验失败（genre：.*）。出问题的部分是本次更新传入的值。$/);

  // A locked field turns a direct write into a patch, even with autoApply, so the proposal
  // survives for the author to decide on.
  fieldEdits.toggleFieldLock(projectDir, "creative_brief");
  expect(await brief({ genre: "武侠" })).toMatchObject({
    output: expect.stringContaining("提议没有丢失"),
    metadata: { type: "field_patch", data: [{ path: ["genre"], value: "武侠" }], fieldVersion: 3 },
  });
  const preferences = await call("creative_preferences_update", { updates: { outline_depth: "detailed" } });
  expect(preferences.output).toContain("出问题的部分是本次更新传入的值（四轴取值须为各自档位枚举之一）。");
});

it("keeps the author's decisions from agents unless they insist", async () => {
  const decision = (id: string, more = {}) => ({
    id,
    summary: "灯塔守人已死",
    reason: "伏笔",
    risk: "早泄底",
    ...more,
  });
  const tool = "story_decisions_update";
  expect((await apply(tool)).output).toMatch(/^创作决策更新被拒：请求格式无效（actions：/);
  expect(
    (await call(tool, { actions: [{ op: "drop", id: "d1", reason: "旧" }], autoApply: "true" })).metadata,
  ).toMatchObject({ ok: false });

  const register = { op: "register", decision: decision("d1", { source: "user", supersededBy: "d9" }) };
  // A decision may point at one that is not registered. It is written anyway, with a warning that
  // d9 does not exist.
  expect(await apply(tool, register)).toMatchObject({
    output: "创作决策已登记并落盘（register d1；source 由 decision.source 标注）。 警告：d1->d9 悬空。",
    metadata: { ok: true, applied: true, actionCount: 1, warnings: [{ id: "d1", supersededBy: "d9" }] },
  });
  const supersede = { op: "supersede", oldId: "d1", decision: decision("d2") };
  // The author's own decision d1 cannot be superseded by an agent without force; the refusal
  // writes nothing.
  expect(await apply(tool, supersede)).toMatchObject({
    output: expect.stringContaining("被守卫拒绝"),
    metadata: { ok: false, applied: false },
  });
  // Force overcomes the guard but does not itself write: without autoApply the result is a patch
  // that carries the force along, and one decision remains stored.
  const forced = { actions: [supersede], force: true };
  expect(await call(tool, forced)).toMatchObject({
    output: expect.stringContaining("supersede d1->d2（含 force"),
    metadata: { type: "field_patch", field: "story_decisions", data: { force: true }, fieldVersion: 1 },
  });
  expect(stored()?.novel?.story_decisions).toHaveLength(1);

  // Both are tried on the same decisions before either of them is written.
  const busy = withProjectLock(projectDir, () => new Promise<void>((resolve) => void setImmediate(resolve)));
  // Results keep the order of the requests. The first supersedes d1, and the second then fails on
  // writing, because the decisions it was tried on have changed.
  const outcomes = await Promise.all([forced, forced].map((request) => call(tool, { ...request, autoApply: true })));
  await busy;
  expect(outcomes.map(({ metadata }) => metadata?.applied)).toEqual([true, false]);
  expect(outcomes[1]?.output).toMatch(/^创作决策自动落盘失败：/);
  // Two decisions, not three: d1 is superseded and d2 was registered once.
  expect(stored()?.novel?.story_decisions?.map(({ status }) => status)).toEqual(["superseded", "open"]);
});
