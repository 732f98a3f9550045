/*
 * Drives the planning tools end to end, from `dispatch` through the child agent to a mocked model,
 * and checks both what the model is told and what comes back to the leader. Answers are queued on
 * agents.generate before a dispatch, and requestAt then reads the prompt that was sent. The
 * shipped prompts are used, so their examples are checked against the real schemas. The runtime
 * and the project folder are set up anew around each test, while `story` itself is shared and
 * closed at the end.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  assetCardsSchema,
  buildStyleInputMessage,
  creativeBriefSchema,
  episodeOutlinesSchema,
  growthCurveSchema,
  outlineV2Schema,
  pacingCurveSchema,
  patchField,
  promiseRegistrySchema,
  relationshipGraphSchema,
  sceneGraphSchema,
  validateSceneGraph,
} from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, calls, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { openStoryTools } from "../../../../tests/support/story-tools";
import { outlineTools } from "../built-in-tools/outline-tools";
import type { ToolContext } from "../contracts/tool";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { addMessage } from "../sessions/session-store";
import { createUserMessage } from "../sessions/user-message";
import { parseStyleSections } from "../style-card/card-sections";
import { planningTools } from "./planning-tools";

useShippedPrompts();
const story = openStoryTools();
afterAll(story.close);

let agents: AgentRuntimeInTest;
let context: ToolContext;
beforeEach(() => {
  agents = startAgentRuntime();
  // In this mode the planners' tools propose patches and leave the stored project alone; the first
  // test relies on it when it expects no scene_graph in store.
  agents.runtime.setSessionPermissionMode(agents.leader.id, "suggest");
  const abort = new AbortController().signal;
  const { leader, runtime: skillExecutor } = agents;
  context = { sessionId: leader.id, projectPath: story.projectDir, abort, skillExecutor };
  story.plan({});
});
afterEach(() => {
  vi.restoreAllMocks();
  agents.close();
  rmSync(story.projectDir, { recursive: true });
});

const dispatch = (id: string, parameters: object = {}, more: Partial<ToolContext> = {}) =>
  planningTools.find((tool) => tool.id === id)!.execute(parameters, { ...context, ...more });
const requestAt = (call: number) => String(agents.generate.mock.calls[call]?.[0].messages[0]?.content);
/**
 * Takes the lines of the prompt that are one JSON object by themselves, so an example spread over
 * several lines would not be found.
 */
const examplesOf = async (role: string) =>
  [...(await loadAgentPrompt(role)).system.matchAll(/^ *(\{".*\})$/gm)].map(([, json = ""]) => JSON.parse(json));

const episode = (index: number) => ({ id: `old-${index}`, index, title: `渡口第${index}夜`, phase_ref: "phase-1" });
const episodes = (count: number) => episodeOutlinesSchema.parse(Array.from({ length: count }, (_, at) => episode(at)));

it("has the story planner propose what its prompt shows, on top of what the book has", async () => {
  const warn = vi.spyOn(logger, "warn");
  story.plan({
    creative_brief: creativeBriefSchema.parse({
      rawRequirement: "写江",
      taboos: ["虐猫"],
      structure_pattern: "lotus-converging",
    }),
    outline_v2: outlineV2Schema.parse({ phases: [{ id: "phase-0", title: "旧卷" }] }),
  });
  mkdirSync(join(story.projectDir, "settings"));
  writeFileSync(join(story.projectDir, "settings", "style.md"), "## 禁则\n不解释。");
  const [outline, scenes] = await examplesOf("story-planner-agent");
  // The outline example is held against the tool's schema, while the scene example below goes
  // through a real tool call.
  const outlineUpdate = outlineTools.find(({ id }) => id === "outline_update");
  expect(outlineUpdate?.parameters.safeParse(outline).error).toBeUndefined();

  agents.generate.mockResolvedValueOnce(calls("scene_graph_update", scenes)).mockResolvedValueOnce(says(" 铺好了。\n"));
  const reply = await dispatch("dispatch_story_planner", { intent: " 只产第二卷 " });
  expect(reply).toEqual({ title: "dispatch_story_planner", output: " 铺好了。\n", metadata: { ok: true } });
  for (const told of [
    "\n只产第二卷\n",
    "总分总莲花",
    "绝不能写：虐猫",
    "旧卷",
    "不解释。",
    "六步法情节弧",
    "outcomeType",
  ]) {
    expect(requestAt(0)).toContain(told);
  }
  expect(warn).not.toHaveBeenCalled();

  const proposed = agents.generate.mock.calls[1]?.[0].messages.at(-1)?.toolResults?.[0];
  expect(proposed?.metadata).toMatchObject({ type: "field_patch", field: "scene_graph" });
  // Applies the patch as if it were accepted, to a book without scenes, because a patch alone does
  // not show that the graph is valid.
  const accepted = patchField("scene_graph", undefined, { action: "edit", data: proposed?.metadata?.data });
  expect(validateSceneGraph(sceneGraphSchema.parse(accepted.value))).toEqual([]);
  expect(story.stored()?.scene_graph).toBeUndefined();
});

it("has the episode planner go on behind the last episode, however many there are", async () => {
  const warn = vi.spyOn(logger, "warn");
  // Stored back to front, so the order must come from the indexes.
  story.plan({ episode_outlines: episodes(1000).reverse() });
  const [example] = await examplesOf("episode-planner-agent");
  // Moves the prompt's example behind the 1,000 stored episodes; `episode` here is the field of an
  // action and hides the helper above.
  for (const { episode } of example.actions) if (episode) episode.index += 1000;
  agents.generate
    .mockResolvedValueOnce(calls("episode_outlines_update", example))
    .mockResolvedValueOnce(says("排好了"));
  expect(await dispatch("dispatch_episode_planner", { intent: "十集" })).toMatchObject({ output: "排好了" });

  const { highestIndex, episodes: known } = JSON.parse(/\{"highestIndex".*/.exec(requestAt(0))?.[0] ?? "");
  expect(highestIndex).toBe(999);
  expect(known.at(-1)).toEqual(episode(999));
  expect(JSON.stringify(known).length).toBeLessThanOrEqual(20_001);
  // An entry with a three-digit index takes 69 characters with its comma, so 260 of them fit in
  // 18,000.
  expect(known.length).toBeGreaterThan(200);
  const proposed = agents.generate.mock.calls[1]?.[0].messages.at(-1)?.toolResults?.[0];
  expect(proposed?.metadata).toMatchObject({ type: "field_patch", field: "episode_outlines" });
  expect(warn).not.toHaveBeenCalled();
});

it("tells the planners of a long book what lies around the place that they plan", async () => {
  const each = <Entry>(entry: (at: number) => Entry) => Array.from({ length: 1000 }, (_, at) => entry(at));
  // Cards run against the scenes: scene-0 shows card-999. The nodes are stored in reverse, and the
  // last edge points to scene-1000, which does not exist.
  const sceneGraph = {
    lines: [{ id: "line-1", name: "渡口" }],
    nodes: each((at) => ({
      ...{ id: `scene-${at}`, lineTags: ["line-1"], assetRefs: [`card-${999 - at}`] },
      ...{ storyTime: at, presentationOrder: { chapter: at, pos: 0 } },
    })).reverse(),
    edges: each((at) => ({ id: `edge-${at}`, from: `scene-${at}`, to: `scene-${at + 1}`, type: "CAUSAL" })),
  };
  // From 500 on a turning point has no episode, so it counts as ahead of any finite chapter.
  const turningPoint = (at: number) => ({
    turning_point: `第${at}次不信人`,
    linked_episode_ids: at < 500 ? [`old-${at}`] : [],
  });
  // 500 episodes, one to a volume, in a book of 1,000 volumes and scenes: the plan reaches far
  // beyond the last episode, index 499.
  story.plan({
    outline_v2: outlineV2Schema.parse({
      phases: each((at) => ({ id: `phase-${at}`, title: at === 99 ? "起" : "江".repeat(20) })),
    }),
    episode_outlines: episodes(500).map((outline) => ({ ...outline, phase_ref: `phase-${outline.index}` })),
    scene_graph: sceneGraphSchema.parse(sceneGraph),
    asset_cards: assetCardsSchema.parse(each((at) => ({ id: `card-${at}`, type: "prop", name: "灯" }))),
    relationship_graph: relationshipGraphSchema.parse({
      nodes: each((at) => ({ id: `node-${at}`, assetCardId: `card-${at}`, label: "灯", type: "prop" })),
    }),
    growth_curve: [
      growthCurveSchema.parse({ character_id: "a", start_state: "信人", turning_points: each(turningPoint) }),
    ],
    pacing_curve: pacingCurveSchema.parse({
      unit: "scene",
      points: each((at) => ({ refId: `scene-${at}`, intensity: 5, note: "不松手" })),
    }),
  });
  const told = async (planner: string, intent = "往后排", places = [0, 495, 505, 999]) => {
    agents.generate.mockClear().mockResolvedValueOnce(says("好"));
    await dispatch(planner, { intent });
    // The word boundary keeps place 95 from matching 950; the hyphen is optional because 第 stands
    // right before its number.
    const tells = (name: string, at: number) => new RegExp(`${name}-?${at}\\b`).test(requestAt(0));
    return [
      '"id":"phase',
      '"id":"scene',
      '"to":"scene',
      '"id":"card',
      '"assetCardId":"card',
      "第",
      '"refId":"scene',
    ].map((name) => places.filter((at) => tells(name, at)));
  };
  const next = [495, 505];
  // Scenes 494 and 504, close to the last episode at 499, show cards 505 and 495. Card 999 appears
  // because the room left over goes to the last of the cards that are not on stage.
  const onStageAndLast = [495, 505, 999];
  expect(await told("dispatch_episode_planner")).toEqual([
    ...[next, next, next, onStageAndLast, onStageAndLast, next, next],
  ]);
  // With no volume named the story planner gets the end of the book, and scene-999 brings in
  // card-0. Turning points and pacing do not show up in its request, although describeStory
  // returns them.
  expect(await told("dispatch_story_planner")).toEqual([[999], [999], [999], [0, 999], [0, 999], [], []]);

  // Volume 100 is phase-99, whose one episode has index 99, so 95 and 105 are near and 495 is not.
  const redo = "重做第一百卷，接得上第九十卷";
  for (const planner of ["dispatch_episode_planner", "dispatch_story_planner"]) {
    expect((await told(planner, redo, [95, 105, 495])).slice(0, 3)).toEqual(Array(3).fill([95, 105]));
  }
  // A title of one character counts when it is quoted: 起 belongs to phase-99.
  for (const named of ["Replan volume 100, after volume 90", "重做「起」"]) {
    expect((await told("dispatch_episode_planner", named, [95, 105, 495]))[0]).toEqual([95, 105]);
  }
  // Volume 600 has no episodes, and 起 in 一起 is not a title, so both intents fall back to the place
  // after the last episode.
  for (const onwards of ["接着第一百卷，排第六百卷", "两条线一起往后排"]) {
    expect((await told("dispatch_episode_planner", onwards))[0]).toEqual(next);
  }
});

it("tells the planners whom the book is about and what it owes, among a thousand odds and ends", async () => {
  // The hero stands first and in no scene, so with cards cut from the front it survives by its
  // weight as a core card.
  const hero = { id: "hero", type: "character", name: "贺四" };
  const odds = Array.from({ length: 1000 }, (_, at) => ({ id: `odd-${at}`, type: "prop", name: `旧灯${at}号` }));
  // Scene s is in no graph, so the chapters come from the episode ids: old-0 and old-4 read 第1章
  // and 第5章.
  const beats = [0, 4].map((at) => ({
    id: `b${at}`,
    promiseId: "page",
    kind: "plant",
    sceneRef: "s",
    episodeId: `old-${at}`,
  }));
  const page = { id: "page", title: "缺页在谁手里", summary: "老秦答应退潮时交出来", deadlineEpisodeId: "old-7" };
  story.plan({
    episode_outlines: episodes(10),
    asset_cards: assetCardsSchema.parse([hero, ...odds]),
    promise_registry: promiseRegistrySchema.parse({ promises: [page], beats }),
  });
  for (const planner of ["dispatch_episode_planner", "dispatch_story_planner"]) {
    agents.generate.mockClear().mockResolvedValueOnce(says("好"));
    await dispatch(planner, { intent: "往后排" });
    expect(requestAt(0)).toContain("贺四");
    expect(requestAt(0)).toContain("- 缺页在谁手里：老秦答应退潮时交出来（第1章埋下，最近一次在第5章，");
  }
});

it("tells the leader how to plan without the planner", async () => {
  const plan = (more: Partial<ToolContext> = {}) => dispatch("dispatch_episode_planner", { intent: "十集" }, more);
  const refused = (reason: string, output: string) => ({
    output: expect.stringMatching(`^${output}.*改在对话里直接用 episode_outlines_update 工具与作者共创集纲。$`),
    metadata: { ok: false, reason },
  });
  logger.level = "silent";
  expect(await dispatch("dispatch_episode_planner", { intent: "  " })).toMatchObject({
    output: expect.stringMatching(/^Error: /),
  });
  expect(await plan({ skillExecutor: undefined })).toMatchObject(
    refused("dispatch-unavailable", "规划员派发通道不可用"),
  );
  agents.generate.mockResolvedValueOnce(says(" \n"));
  expect(await plan()).toMatchObject(refused("empty-output", "规划员返回了空草案"));
  // A refusal by the model reaches the tool as an error, not as empty output.
  agents.generate.mockResolvedValueOnce(says("", { refusal: "I can't." }));
  expect(await plan()).toMatchObject(refused("dispatch-failed", "规划员派发失败（I can't.）"));

  const asked = agents.generate.mock.calls.length;
  // A list where the project's record should be. The unchanged call count shows that the refusal
  // comes before the model is asked.
  writeFileSync(join(story.projectDir, "project.yaml"), "- 一张单子");
  expect(await plan()).toMatchObject(refused("project-unreadable", "项目文件（project.yaml）读取失败"));
  expect(agents.generate).toHaveBeenCalledTimes(asked);
});

it("sends the researcher out with the task alone", async () => {
  agents.generate.mockResolvedValueOnce(says("## 简要理解\n挂灯。"));
  const researchQuestion = " 渡船夜里怎么打灯 ";
  // The blank field is left out of the request and the others are trimmed, but the metadata keeps
  // the question as it was given.
  const task = { researchQuestion, creativeContext: " \n", constraints: " 只认县志 " };
  expect(await dispatch("dispatch_researcher", task)).toEqual({
    title: "dispatch_researcher",
    output: "## 简要理解\n挂灯。",
    metadata: { ok: true, researchQuestion },
  });
  expect(requestAt(0)).toContain("】\n研究问题（要澄清什么）：渡船夜里怎么打灯\n约束（原则、采信偏好）：只认县志\n");
  agents.generate.mockResolvedValueOnce(says(""));
  expect(await dispatch("dispatch_researcher", task)).toMatchObject({ metadata: { reason: "empty-report" } });
});

const submit = (fragment: string, notes?: string) =>
  addMessage(agents.leader.id, createUserMessage(buildStyleInputMessage(fragment, notes)));
const analyse = () => dispatch("dispatch_style_analyzer");

it("makes a card of the sample that the author submitted last, for the author to accept", async () => {
  // Counts 301 characters without blanks: 4 in the first line, then 296 and the full stop. The
  // line breaks must survive into the prompt.
  const sample = `灯灭了。\n\n${"江".repeat(296)}。`;
  submit("旧".repeat(400));
  submit(sample, "学它的停顿");
  addMessage(agents.leader.id, createUserMessage("分析一下"));
  const { system } = await loadAgentPrompt("style-analyzer-agent");
  // The headings that the prompt asks for.
  const card = ["# 风格卡片", ...(system.match(/^## .*$/gm) ?? [])].join("\n稳。\n");
  agents.generate.mockResolvedValueOnce(says(`\n${card}\n`));

  const reply = await analyse();
  expect(agents.generate.mock.lastCall?.[0].tools ?? []).toEqual([]);
  expect(requestAt(0)).toContain(`\n${sample}\n`);
  expect(requestAt(0)).toContain("\n学它的停顿\n");
  expect(reply).toMatchObject({
    title: "dispatch_style_analyzer: style",
    output: expect.stringContaining("风格卡草案已备好（新建风格卡，settings/style.md）"),
    metadata: { ok: true, type: "setting_md_patch", settingId: "style", created: true },
  });
  const after = String(reply.metadata?.after);
  expect(after).toContain("- 字数（非空白字符）：301");
  const keys = parseStyleSections(after).map(({ key }) => key);
  // With no undefined key among them, each heading was recognised, and no two share a key.
  expect(keys).toHaveLength(14);
  expect(new Set(keys).size).toBe(14);
  expect(keys).not.toContain(undefined);
  expect(parseStyleSections(after).find(({ key }) => key === "appendix")?.content).toContain(sample);
});

it("asks for another sample where none will do", async () => {
  const reason = async () => (await analyse()).metadata?.reason;
  expect(await reason()).toBe("no-style-input");
  // Blanks do not count towards the length: 299 characters here are one short of the 300 that pass
  // further down.
  submit(`${"江\n\n".repeat(299)}`);
  expect(await reason()).toBe("insufficient-material");
  submit("江".repeat(100_001));
  expect(await reason()).toBe("fragment-too-long");
  submit(" \n");
  expect(await reason()).toBe("empty-fragment");
  expect(await dispatch("dispatch_style_analyzer", {}, { sessionId: "none" })).toMatchObject({
    metadata: { reason: "session-missing" },
  });
  expect(agents.generate).not.toHaveBeenCalled();

  // Long enough this time, so the model is asked, and it is the model that finds the material
  // insufficient.
  submit("江".repeat(300));
  agents.generate.mockResolvedValueOnce(says("\n材料不足：是一份目录。"));
  expect(await analyse()).toMatchObject({
    output: expect.stringMatching(/分析师说明：材料不足：是一份目录。$/),
    metadata: { reason: "insufficient-material" },
  });
  // A folder in the place of the card makes reading it fail; the sample of 300 from above still
  // stands.
  mkdirSync(join(story.projectDir, "settings", "style.md"), { recursive: true });
  expect(await reason()).toBe("card-unreadable");
});
