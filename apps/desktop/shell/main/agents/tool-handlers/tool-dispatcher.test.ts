/*
 * Runs the tools that agents are offered against a whole application in a temporary home folder,
 * through the same dispatcher that answers real calls. A table of sample calls shows that each
 * declared tool has a handler and takes what its schema allows. The tests after it cover names in
 * place of ids, the refusal to overwrite texts that changed since they were read, and stopped
 * runs. Application, handlers and project folder are shared, and later tests rely on chapters and
 * world events that earlier ones stored, so the order of the tests matters.
 */
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  addMessage,
  createSession,
  evictSession,
  loadSession,
  registerBuiltinTools,
  setExecuteToolFn,
  type ToolDefinition,
  toolRegistry,
} from "@tessary/desktop-agent";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { z } from "zod";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { makeSampleProject } from "../../../../../../tests/support/sample-project";
import { createApplication } from "../../application/start-up/application";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { createToolHandlers } from "./handler-table";
import { nameLegend } from "./name-legend";
import { MEANINGS } from "./named-parameters";
import { createToolDispatcher } from "./tool-dispatcher";

const home = mkdtempSync(join(tmpdir(), "tool-dispatcher-"));
/**
 * Lies below the documents folder that the platform reports, and is accepted as a project folder,
 * while `home` itself is refused in a later test.
 */
const projectDir = join(home, "Documents", "Tessary", "长夜");
const { log } = createRecordedLog();
const allowedPaths = createAllowedPaths(home);
let textThread: BuiltProgram;
let application: ReturnType<typeof createApplication>;
/**
 * Kept across tests together with its memory of seen texts, which is why a read in one call counts
 * for a write in the next.
 */
let handlers: ToolHandlers;

beforeAll(async () => {
  // Has to be built first, since the application is given the path of the finished program.
  textThread = await buildTextThread();
  application = createApplication({
    platform: createMemoryPlatform({ facts: { userDataDir: home, documentsDir: join(home, "Documents") } }),
    log,
    home,
    smokeMode: false,
    isOnlyInstance: true,
    textThreadProgram: textThread.file,
    updateRepository: "",
    pages: { kind: "bundle", dir: home, policy: "" },
    bridge: "",
  });
  handlers = createToolHandlers(application);
  // Fills toolRegistry. Before this has run, forwardedTools would find nothing to check, so it may
  // be called only inside a test.
  registerBuiltinTools();
});
// Creating a folder that exists does nothing here, so files from earlier tests stay.
beforeEach(() => mkdirSync(projectDir, { recursive: true }));
afterAll(() => {
  textThread.remove();
  rmSync(home, { recursive: true });
});

/**
 * The default is read at each call and not when this line runs, because `handlers` is assigned
 * only in beforeAll. A new dispatcher still works with the same handlers, and so with what they
 * remember.
 */
const dispatcher = (given: ReadonlyMap<string, ToolHandler> = handlers) =>
  createToolDispatcher({ ...application, handlers: given, allowedPaths, log }).handleToolExecute;
/**
 * All calls belong to the conversation "s" unless a test replaces it. No session is created under
 * that id here, so what its agent has seen is known from the handlers' memory. The signal comes
 * from a controller that nobody keeps, so it never aborts.
 */
const call = (toolId: string, params: unknown = {}, abort = new AbortController().signal) => ({
  toolId,
  params,
  projectDir,
  sessionId: "s",
  abort,
});

/** Calls by the tools' declarations alone, as models write them, and what each answer holds. They build on each other. */
const CALLS: readonly [toolId: string, parameters: unknown, answer: string][] = [
  ["write_file", { filePath: "notes/线索.md", content: "雨停了。" }, "已写入"],
  ["read_file", { filePath: "notes/线索.md", offset: 0, limit: 1 }, "1\t雨停了。"],
  ["list_files", { dirPath: "notes", recursive: true }, "线索.md"],
  ["search", { query: "雨停", glob: "*.md", maxResults: 3 }, "notes/线索.md:1: 雨停了。"],
  ["memory_update", { content: "灯: 灭了" }, "已更新"],
  ["memory_query", { query: "灯" }, "灯: 灭了"],
  ["git_status", {}, "线索.md"],
  ["git_commit", { message: "存一版", author: { name: "宋闻", email: "song@example.com" } }, "存一版"],
  ["git_log", { depth: 1 }, "存一版 (宋闻)"],
  ["git_diff", { filepath: "notes/线索.md" }, "线索.md"],
  ["chapter_write", { chapterId: "序章", content: "# 序章\n\n灯灭了。" }, "序章"],
  ["chapter_read", { chapterId: "序章" }, "灯灭了。"],
  ["chapter_list", {}, "第01章"],
  ["rewrite_passage", { chapterId: "序章", originalText: "灯灭了。", replacement: "灯还亮着。" }, "已备好"],
  ["project_meta", {}, "雾江灯谱"],
  ["overview_update", { name: "灯谱" }, "已备好（name）"],
  ["outline_read", {}, "central_conflict"],
  [
    "outline_update",
    { outline: { phases: [], central_conflict: "", major_turning_points: [], ending_direction: "灯亮" } },
    "大纲缺核心冲突",
  ],
  [
    "episode_outlines_update",
    { actions: [{ op: "add_episode", episode: { id: "e9", index: 9, title: "雾散" } }] },
    "共 7 集",
  ],
  [
    "story_decisions_update",
    {
      actions: [{ op: "register", decision: { id: "d1", summary: "父亲活着", reason: "留一线", risk: "太甜" } }],
    },
    "已备好",
  ],
  [
    "genre_contract_update",
    { commitments: [{ type: "HE", content: "灯行重开" }], world_constitution: ["绝不出现起死回生"] },
    "commitments (1)、world_constitution (1)",
  ],
  ["list_stale_fields", {}, "无 stale 字段"],
  ["dismiss_stale_fields", { fields: ["outline"] }, "均非 stale"],
  ["scene_graph_read", { episodeId: "episode-0001" }, "scene-0001-1"],
  [
    "scene_graph_update",
    { actions: [{ op: "update_scene", scene: { id: "scene-0001-1", title: "新名" } }] },
    "已备好：12 场",
  ],
  [
    "asset_cards_update",
    { actions: [{ op: "update_card", cardId: "char-song-wen", patch: { summary: "送灯人" } }] },
    "已备好",
  ],
  [
    "setting_md_update",
    { actions: [{ op: "create_file", title: "灯行规矩", content: "一人一灯。" }] },
    "settings/灯行规矩.md",
  ],
  [
    "growth_curve_update",
    { actions: [{ op: "update_curve", character_id: "char-song-wen", patch: { need: "认错" } }] },
    "已备好",
  ],
  ["pacing_curve_update", { actions: [{ op: "add_point", point: { refId: "episode-0001", intensity: 3 } }] }, "已备好"],
  [
    "emotion_curve_update",
    { actions: [{ op: "add_point", point: { refId: "scene-0001-1", sceneVad: null } }] },
    "已备好",
  ],
  ["creative_brief_update", { updates: { tone: "冷" } }, "已备好"],
  ["creative_preferences_update", { updates: { outline_depth: "volume" } }, "已备好"],
  ["request_style_input", { prompt: "贴一段对话多的" }, "已请求"],
  [
    "story_sync_apply",
    {
      runId: "r",
      patches: [
        { field: "creative_brief", action: "merge", data: { tone: "冷" }, fieldVersion: 0, generatedBy: "chapter" },
      ],
    },
    "已备好（1 个字段",
  ],
  ["query_story", { query: "宋闻", k: 500 }, "宋闻 (character)"],
  ["query_relations", { seed_entry_id: "char-song-wen", depth: 9 }, "未找到结构关联条目"],
  ["query_craft", { query: "", tags: ["反转"] }, "#反转"],
  ["catalog_entries", { limit: 100 }, "宋闻"],
  ["get_entry", { entry_id: "char-song-wen" }, "coreFear: 听见父亲最后说的那句话"],
  [
    "write_world_events",
    {
      slice: { id: "s1", storyTime: 1, title: "落水" },
      patches: [
        { subjectId: "char-song-wen", path: "/holds", op: "replace", value: "subject://prop-001", axis: "physical" },
      ],
      subjects: [{ id: "prop-001", type: "prop", firstSeenStoryTime: 1 }],
    },
    "已写入",
  ],
  [
    "amend_world_state",
    {
      slice: { id: "s2", storyTime: 2, title: "上岸" },
      patches: [{ subjectId: "char-song-wen", path: "/lamp", op: "replace", value: "灯是假的", axis: "cognitive" }],
    },
    "已写入",
  ],
  ["query_world_state", { subjectId: "char-song-wen", at: 1, attrs: ["holds"] }, "prop-001"],
  ["query_world_slice", { withPatches: true, axes: ["physical"], latestOnly: true }, "落水 · 1 patch(es)"],
  ["find_world_refs", { subjectId: "prop-001" }, "char-song-wen @ /holds"],
  ["build_world_snapshot", { ats: [1, 2], projection: "state" }, "holds"],
  ["query_cognition", { characterSubjectId: "char-song-wen" }, "灯是假的"],
  ["query_cognition_graph", { at: 2 }, "灯是假的"],
  ["materialize_chapter_summary", { episodeId: "episode-0001" }, "已物化"],
  ["query_chapter_summary", { fromIndex: 0, toIndex: 3 }, "episode-0001 [#0]"],
  ["record_episode_mentions", { episodeId: "episode-0001", draftText: "宋闻提着灯。" }, "已登记"],
  ["query_mentions", { episode_id: "episode-0001", view: "ledger" }, "char-song-wen"],
  ["degrade_episode_mentions", { episodeId: "episode-0001" }, "保守档"],
  [
    "info_release_map_update",
    { actions: [{ op: "add_entry", entry: { id: "i1", sceneRef: "scene-0001-1", withhold: ["父亲活着"] } }] },
    "共 1 条",
  ],
  ["info_release_map_read", { sceneId: "scene-0001-1" }, "sceneId=scene-0001-1"],
  [
    "promise_ledger_update",
    {
      actions: [
        { type: "add_beat", beat: { promiseId: "promise-arc-001", sceneRef: "scene-0001-2", kind: "advance" } },
      ],
    },
    "已备好",
  ],
  ["query_promise", { episodeId: "episode-0001" }, "promise-arc-001"],
  [
    "arc_ledger_update",
    {
      actions: [
        {
          type: "add_beat",
          beat: { episodeId: "episode-0001", episodeIndex: 0, arcRef: "line-1", arcKind: "line", action: "advance" },
        },
      ],
    },
    "共 1 条",
  ],
  ["query_arc", { arcRef: "line-1" }, "arcRef=line-1"],
  [
    "record_arc_audit",
    {
      auditKind: "closure",
      result: { arcRef: "phase-1", arcKind: "volume", span: { fromEpisodeIndex: 0, toEpisodeIndex: 3 } },
    },
    "已记录",
  ],
  ["query_arc_summary", { arcRef: "phase-1" }, "span #0-#3"],
  [
    "feedback_ledger_write",
    { episodeId: "episode-0001", artifactKey: "review.latest", payload: { verdict: "pass" } },
    "已写入",
  ],
  ["feedback_ledger_read", { episodeId: "episode-0001", artifactKey: "review.latest" }, "pass"],
];

/** They ask the network, a model or the author's home, and are tried beside their handlers. */
const TRIED_ELSEWHERE = [
  ...["generate_image", "edit_image", "analyze_image", "wiki_search", "wiki_read", "web_search", "web_fetch"],
  ...["render_page", "parse_document", "save_craft_doc", "author_profile_update"],
];

/**
 * Tools with a local definition run where the agent runs. The others are passed on to the main
 * process and need a handler there.
 */
const forwardedTools = () => toolRegistry.all().filter(({ id }) => !toolRegistry.getLocalToolDefinition(id));

/** The names of all parameters, also within records. */
function parametersOf({ parameters }: ToolDefinition): string[] {
  const names: string[] = [];
  // JSON.stringify serves only as a walk through the schema, and its text is thrown away. The
  // replacer is called for every member at any depth, so for a tool with actions it also meets the
  // `properties` of the records inside them. With io set to input, the schema describes what a
  // caller sends and not what parsing makes of it.
  JSON.stringify(z.toJSONSchema(parameters, { io: "input" }), (key, value) => {
    if (key === "properties") names.push(...Object.keys(value));
    // The value has to be returned unchanged, or the walk would not go deeper into it.
    return value;
  });
  return names;
}

it("has a handler for every tool that agents are offered, and each is tried", () => {
  const forwarded = forwardedTools().map(({ id }) => id);
  const tried = [...CALLS.map(([id]) => id), ...TRIED_ELSEWHERE];
  // Comparing the filtered list with an empty one makes a failure print the ids that lack a
  // handler.
  expect(forwarded.filter((id) => !handlers.has(id))).toEqual([]);
  expect(forwarded.filter((id) => !tried.includes(id))).toEqual([]);
});

it("takes what the tools declare", async () => {
  const execute = dispatcher();
  // Connects the registry with the dispatcher: from here on, `execute` of a forwarded tool ends in
  // the real handler, as it does for an agent.
  setExecuteToolFn((toolId, params, context) => execute({ toolId, params, ...context }));
  // The sample folder, the registered project, the index of cards and the git repository all have
  // to stand before the loop, since the calls ask for each of them. The six chapters are also what
  // later tests find by number.
  makeSampleProject({ folder: projectDir, chapters: 6 });
  const { projectRepository, storyIndex, gitVersioning } = application;
  projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: projectDir });
  await storyIndex.reindexAssetCards(projectDir);
  await gitVersioning.initRepo(projectDir);
  const context = { sessionId: "s", projectPath: projectDir, abort: new AbortController().signal };
  // In the order of the table, one after the other: git_log expects the commit made before it, and
  // query_world_state the event that write_world_events stored.
  for (const [id, parameters, answer] of CALLS) {
    const tool = toolRegistry.get(id)!;
    // The dispatcher is reached through `execute`, so the declaration is checked on its own first.
    // The id is passed as the message, so a failure says which tool it was.
    expect(tool.parameters.safeParse(parameters).error, id).toBeUndefined();
    expect((await tool.execute(parameters, context)).output, id).toContain(answer);
  }
});

it("finds what a model calls by its name, and refuses what it cannot find", async () => {
  const ask = async (toolId: string, params: object) => (await dispatcher()(call(toolId, params))).output;
  // The file is called 第02章 and the model says 第2章; the number decides, not the spelling.
  expect((await dispatcher()(call("chapter_read", { chapterId: "第2章" }))).title).toContain("第02章");
  expect(await ask("chapter_read", { chapterId: "第99章" })).toContain("没有找到");
  // The same name given to the writing tool must reach the existing chapter. The next line reads
  // it back by its path to prove that no second file was made.
  await ask("chapter_write", { chapterId: "第2章", content: "灯又亮了。" });
  expect(await ask("chapter_read", { chapterId: "chapters/第02章.md" })).toContain("灯又亮了。");
  // No chapter has this name, so chapter_write makes one, with the folder and the ending taken off
  // the id.
  await ask("chapter_write", { chapterId: "chapters/番外.md", content: "雪。" });
  expect(existsSync(join(projectDir, "chapters/番外.md"))).toBe(true);
  // Relies on the subjects and the event that the sample calls stored. The stored subject is found
  // here by the name of its card.
  expect(await ask("query_world_state", { subjectId: "宋闻" })).toContain("prop-001");
  expect(await ask("query_world_slice", { subjectIds: ["宋闻"] })).toContain("落水");
  // One character is wrong, so the call is refused, and the refusal offers the nearest name with
  // its id for the model to try next.
  expect(await ask("query_cognition", { characterSubjectId: "宋文" })).toContain("宋闻（char-song-wen）");
});

it("says by name whom an answer has only the id of, and reads on from the ids of the ledgers", async () => {
  const ask = async (toolId: string, params: object) => (await dispatcher()(call(toolId, params))).output;
  // The pattern ends with $, because the legend has to follow the answer and not interrupt it.
  expect(await ask("query_mentions", { episode_id: "第1章" })).toMatch(/（编号对应的名字：char-song-wen 宋闻.*）$/);
  expect(await ask("query_world_slice", { withPatches: true })).toContain("char-song-wen 宋闻");
  expect(nameLegend('{"holder":"subject://lin"}', { asset_cards: [{ id: "lin", name: "林晚" }] } as never)).toContain(
    "lin 林晚",
  );
  // Ledgers speak of episodes, so the id of an episode also has to lead to its chapter.
  expect(await ask("chapter_read", { chapterId: "episode-0003" })).toContain("第三章");
});

it("understands the author's names in every tool that takes an id, also within actions", async () => {
  const ask = (toolId: string, params: object) => dispatcher()(call(toolId, params));
  // Each entry holds a tool, an action that calls its target by name, and the part of the path
  // that the resulting change must contain, which carries the id.
  const updates: [toolId: string, action: object, path: unknown[]][] = [
    [
      "asset_cards_update",
      { op: "update_card", cardId: "宋闻", patch: { summary: "提灯人" } },
      [{ id: "char-song-wen" }],
    ],
    [
      "episode_outlines_update",
      { op: "update_episode", episodeId: "第3章", patch: { hook: "灯灭" } },
      [{ id: "episode-0003" }],
    ],
    [
      "growth_curve_update",
      { op: "update_curve", character_id: "宋闻", patch: { need: "放手" } },
      [{ id: "char-song-wen" }],
    ],
  ];
  for (const [toolId, action, path] of updates) {
    const { output, metadata } = await ask(toolId, { actions: [action] });
    // The output is given as the message, so a refused call shows its reason when the test fails.
    expect(metadata?.data, output).toMatchObject([{ path: expect.arrayContaining(path) }]);
  }
  expect(
    (await ask("asset_cards_update", { actions: [{ op: "update_card", cardId: "宋文", patch: {} }] })).output,
  ).toContain("宋闻（char-song-wen）");
  expect((await ask("get_entry", { entry_id: "宋闻" })).title).toContain("char-song-wen");
  // The same name leads to different ids depending on the parameter: arcRef asks for the growth of
  // the character and not for the card.
  expect((await ask("query_arc", { arcRef: "宋闻" })).output).toContain("growth:char-song-wen");
  // A bare number that matches no episode is refused, while 第2章 in the next line finds the second
  // episode, although it is worded as a chapter.
  expect((await ask("materialize_chapter_summary", { episodeId: "35" })).output).toContain("没有找到");
  expect((await ask("materialize_chapter_summary", { episodeId: "第2章" })).output).toContain("episode-0002");

  // Three cases in one record: the id belongs to something new and stays, 第3章 and 宋闻 are found,
  // and 渡海人 has no card and is kept as written.
  const scene = { id: "new", title: "雾散", episodeId: "第3章", assetRefs: ["宋闻", "渡海人"], lineTags: [] };
  // Starts at the scene that the same call adds, which the stored document cannot know yet.
  const edge = { id: "to-new", from: "new", to: "scene-0001-1", type: "CAUSAL" };
  const actions = [
    { op: "add_scene", scene },
    { op: "add_edge", edge },
    { op: "remove_scene", id: "第9场" },
  ];
  const { output, metadata } = await ask("scene_graph_update", { actions });
  expect(metadata?.data).toContainEqual(
    expect.objectContaining({
      value: expect.objectContaining({ episodeId: "episode-0003", assetRefs: ["char-song-wen", "渡海人"] }),
    }),
  );
  // The two notes come from different places: the removal was left to the tool, which skips it,
  // and the unknown name was collected while the ids were looked up.
  expect(output).toContain("没有找到「第9场」，已跳过对它的移除。\n没有找到「渡海人」，先照原样写下。");
});

it("knows by which names a model may call what an id stands for", () => {
  // Ids that a tool has handed out, or that the model gives to something new.
  const withoutNames = [
    ...["id", "oldId", "entryId", "beatId", "refId", "settingId", "branch_line_id", "runId", "messageId", "callId"],
    // Free notes, and what only chapter runs write.
    ...["actRef", "themeRef", "worldEventRef", "canonRef", "sourceRefs", "plannedAssetRefs", "lineId", "entityId"],
  ];
  // Goes by the ending of the name, in either case, so subjectIds and assetRefs are both caught. A
  // parameter such as dependsOn, which holds ids under another kind of name, is not noticed here.
  const ids = forwardedTools()
    .flatMap(parametersOf)
    .filter((name) => /(?:id|ref)s?$/i.test(name));
  // A new parameter with such an ending fails this test until it is entered in MEANINGS or in the
  // list above, so that somebody has to decide what it means.
  expect(ids.filter((name) => !(name in MEANINGS) && !withoutNames.includes(name))).toEqual([]);
});

it("refuses a folder outside the allowed ones before it looks at the tool", async () => {
  // The tool "none" does not exist either. That the error speaks of the path proves which of the
  // two is checked first.
  await expect(dispatcher()({ ...call("none"), projectDir: home })).rejects.toThrow("Path outside allowed scope");
  await expect(dispatcher()(call("write_chapter"))).rejects.toThrow("Unknown tool: write_chapter");
});

it("has an agent read again what was changed since, before it writes", async () => {
  const filePath = "chapters/灯下.md";
  // Sends the parameters of both kinds of tool at once. filePath and chapterId lead to the same
  // file, so each tool can be asked with the same object and they share one remembered state.
  const ask = (toolId: string, more: object = {}) =>
    dispatcher()(call(toolId, { filePath, chapterId: "灯下", content: "统筹写的。", ...more }));
  await ask("chapter_write");
  writeFileSync(join(projectDir, filePath), "作者写的。\n又写了一句。");
  // An offset makes this a partial read. The agent already knows its own version, so that older
  // fingerprint stays, and both writes below are refused because the file no longer matches it.
  await ask("read_file", { offset: 1 });
  for (const toolId of ["write_file", "chapter_write"]) await expect(ask(toolId)).rejects.toThrow("又改过");
  // A whole read replaces the remembered fingerprint with that of the present text, after which
  // the write goes through.
  await ask("read_file");
  await ask("write_file", { content: "作者写的。统筹接着写。" });
  expect(readFileSync(join(projectDir, filePath), "utf8")).toBe("作者写的。统筹接着写。");
  // A file that is gone has no text to lose. Its state is undefined, which counts as unchanged, so
  // the write is allowed and creates the file again.
  rmSync(join(projectDir, filePath));
  await ask("chapter_write");
});

it("never replaces a text that has changed since the agent knew it, whichever tool writes", async () => {
  const files = ["notes/线索.md", "chapters/序章.md", "story-memory.yaml"];
  const params = { filePath: files[0], chapterId: "序章", content: "统筹写的。" };
  // Taken from the registry and not from a list, so a new writing tool that takes a whole content
  // is covered without a change here.
  const replacing = forwardedTools().filter(
    (tool) => tool.class === "write" && parametersOf(tool).includes("content") && !TRIED_ELSEWHERE.includes(tool.id),
  );
  // Without this, a filter that matches nothing would let the loops below pass without a single
  // check.
  expect(replacing.length).toBeGreaterThan(2);
  // The first round of writes makes the agent know all three texts; only after that can a change
  // by somebody else be noticed.
  for (const { id } of replacing) await dispatcher()(call(id, params));
  for (const file of files) appendFileSync(join(projectDir, file), "作者写的。");
  for (const { id } of replacing) {
    await expect(dispatcher()(call(id, params)), id).rejects.toThrow("又改过");
  }
});

it("shows an agent what its author has typed and not saved, and writes over none of it", async () => {
  const file = join(projectDir, "chapters/雨后.md");
  const ask = (toolId: string) =>
    dispatcher()(call(toolId, { filePath: "chapters/雨后.md", chapterId: "雨后", content: "统筹写的。" }));
  // Keeps a text as typed but not saved, so the file on disk stays as it is.
  const type = (text: string) => application.unsavedTexts.keep(projectDir, "/chapters/雨后.md", text, true);
  const kept = () => application.unsavedTexts.list(projectDir).map(({ text }) => text);
  writeFileSync(file, "存过的。");
  type("存过的。刚写的。");
  for (const toolId of ["read_file", "chapter_read"]) expect((await ask(toolId)).output).toContain("刚写的。");
  // Only the typed text changes after the reading. The write is refused all the same, because
  // typed text takes the place of the file when the fingerprint is made.
  type("存过的。刚写的。还在写。");
  await expect(ask("chapter_write")).rejects.toThrow("又改过");

  await ask("chapter_read");
  await ask("chapter_write");
  // The write reaches the file and leaves the typed text where it is, so neither version is lost.
  expect([readFileSync(file, "utf8"), kept()]).toEqual(["统筹写的。", ["存过的。刚写的。还在写。"]]);
  // Which text is to stay is for the author to decide; until then, the file counts.
  expect((await ask("read_file")).output).toContain("统筹写的。");
});

it("knows after a restart which text the agent of a conversation has read", async () => {
  // Needs a real session, since after a restart the fingerprint can come only from the messages of
  // the conversation.
  const { id: sessionId } = createSession({ agentName: "leader", projectPath: projectDir });
  const file = join(projectDir, "notes/昨夜.md");
  const params = { filePath: "notes/昨夜.md", content: "统筹写的。" };
  writeFileSync(file, "昨夜写的。");
  const { output, metadata } = await dispatcher()({ ...call("read_file", params), sessionId });
  // The dispatcher does not write into the conversation itself, so the result is added by hand.
  // Its metadata carries seenText, the file with its fingerprint, and that is what has to survive.
  const toolResults = [{ toolCallId: "1", toolName: "read_file", output, metadata }];
  addMessage(sessionId, { id: "1", role: "tool", content: output, createdAt: 1, toolResults });
  // Drops the session from memory, so that loadSession below has to bring it back from storage.
  evictSession(sessionId);
  appendFileSync(file, "今早又写的。");

  loadSession(sessionId, projectDir);
  // New handlers start with an empty memory, as after a restart. Only the reloaded conversation
  // can tell them that the text has changed.
  const afterRestart = dispatcher(createToolHandlers(application));
  await expect(afterRestart({ ...call("write_file", params), sessionId })).rejects.toThrow("又改过");
});

it("runs nothing for a stopped run, and gives it no reply", async () => {
  const stop = new AbortController();
  const params = { filePath: "a.md", content: "在写" };
  // Runs the real handler to its end and stops the run before the reply is returned, which is the
  // latest moment at which a stop can still matter.
  const stopping = new Map<string, ToolHandler>([
    [
      "write_file",
      async (given) => {
        const reply = await handlers.get("write_file")?.(given);
        stop.abort(new Error("the window closed"));
        return reply ?? { title: "", output: "" };
      },
    ],
  ]);
  await expect(dispatcher(stopping)(call("write_file", params, stop.signal))).rejects.toThrow("the window closed");
  // The file was written, as the stop came after it; only the reply is withheld, and the caller
  // gets the reason of the stop as an error.
  expect(readFileSync(join(projectDir, "a.md"), "utf8")).toBe("在写");

  // Aborted from the start, and with a text as reason instead of an Error. The caller still has to
  // receive a proper AbortError.
  const late = call("write_file", { ...params, filePath: "b.md" }, AbortSignal.abort("no error"));
  await expect(dispatcher()(late)).rejects.toMatchObject({ name: "AbortError", message: "Aborted" });
  // Proves that the handler was not even started.
  expect(existsSync(join(projectDir, "b.md"))).toBe(false);
});
