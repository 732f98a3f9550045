/*
 * Drives the batch tools through their execute functions on a real project folder and checks the
 * text the leader reads, the metadata and the stored runs. Each test starts from a fresh runtime
 * and a planned story, then writes chapter files or marks chapters as suspended or waiting, and
 * calls the tools in turn. State passes between the calls through the project folder, the session
 * store and the message stamp, so their order within a test matters: as long as one batch is open,
 * another start is refused.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BatchRunState } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { loadBatchRuns } from "../batch-records/batch-file";
import { clearActiveBatchStamp, stampBatchOnMessage } from "../batch-records/message-stamp";
import { forgetKeptRun, writeKeptRun } from "../chapter-candidates/kept-runs";
import { forgetWaitingChapter, keepWaitingChapter } from "../chapter-candidates/waiting-chapters";
import type { ToolResult } from "../contracts/tool";
import { getSession, updateSessionBehaviorMode, updateSessionPermissionMode } from "../sessions/session-store";
import { batchTools } from "./batch-tools";
import { markSuspendedChapterInBatch, markWaitingChapterInBatch } from "./suspension";

/**
 * Both are replaced before each test, so the helpers below read them when they are called and must
 * not keep a copy.
 */
let agents: AgentRuntimeInTest;
let projectPath: string;
beforeEach(() => {
  agents = startAgentRuntime();
  projectPath = agents.projectPath;
  // Has to come before planStory, which writes the chapter files into this folder and would fail
  // without it.
  mkdirSync(join(projectPath, "chapters"));
  planStory();
});
// Some tests end with their batch still open, so the stamp kept for this project is dropped here.
afterEach(() => {
  clearActiveBatchStamp(projectPath);
  agents.close();
});

/** Scenes s1, s2 and so on, two a chapter; every fourth is an anchor. Their chapters have a heading and no text. */
function planStory(scenes = 12, { hasFiles = true } = {}) {
  // For `at` = 3 this gives s4 in episode e1, chapter 1, position 1, as an anchor. Twelve scenes
  // thus have anchors s4, s8 and s12, and a line started from its beginning stops at s4.
  const nodes = Array.from({ length: scenes }, (_, at) => ({
    id: `s${at + 1}`,
    lineTags: ["main"],
    episodeId: `e${at >> 1}`,
    storyTime: at,
    presentationOrder: { chapter: at >> 1, pos: at % 2 },
    role: at % 4 === 3 ? "core-anchor" : "normal",
  }));
  // Two scenes share a chapter, so the Set leaves 0 to 5 for twelve scenes. The same number makes
  // the episode id and the chapter id: e1 belongs to c1.
  const numbers = [...new Set(nodes.map(({ presentationOrder }) => presentationOrder.chapter))];
  const project = {
    scene_graph: { nodes, lines: [{ id: "main", name: "主线" }] },
    episode_outlines: numbers.map((index) => ({ id: `e${index}`, index, title: "集" })),
    novel: {
      chapters: (hasFiles ? numbers : []).map((index) => ({
        id: `c${index}`,
        title: "章",
        sort_order: index,
        sections: [{ id: "1", sort_order: 0, content_file: `chapters/c${index}.md` }],
      })),
    },
    creative_brief: { commitments: [{ type: "结局", content: "圆满" }] },
  };
  // JSON is also valid YAML, so no YAML writer is needed.
  writeFileSync(join(projectPath, "project.yaml"), JSON.stringify(project));
  // Written even when `hasFiles` is false: the files then lie on disk but no chapter in
  // project.yaml refers to them.
  for (const index of numbers) write(index, "# 章\n");
}
/**
 * The default text has a line of prose under its heading, which is what makes a chapter count as
 * written. The bare heading from planStory does not.
 */
const write = (chapter: number, text = "# 章\n\n灯灭了。\n") =>
  writeFileSync(join(projectPath, "chapters", `c${chapter}.md`), text);

/**
 * The default session is looked up at each call, so it is the leader of the current test.
 */
const contextOf = (sessionId = agents.leader.id) => ({
  sessionId,
  projectPath,
  abort: new AbortController().signal,
  skillExecutor: agents.runtime,
});
/**
 * Parameters reach the tool unchecked, which lets the tests pass wrong or missing values and see
 * how the tool itself answers. A misspelt tool id throws instead of giving a result.
 */
async function call(toolId: string, parameters: object = {}, sessionId?: string): Promise<ToolResult> {
  const tool = batchTools.find(({ id }) => id === toolId);
  if (!tool) throw new Error(toolId);
  return tool.execute(parameters, contextOf(sessionId));
}
const told = async (...given: Parameters<typeof call>) => (await call(...given)).output;
/**
 * An unchecked cast: without a batch in the metadata this is undefined, and the test fails where
 * it reads a property of it.
 */
const batchOf = ({ metadata }: ToolResult) => metadata?.batch as BatchRunState;

it("writes a line anchor by anchor, and says what is left", async () => {
  // Neither call waits for the other. The first must win and the second must already find its
  // batch, or two would be open at once.
  const [started, second] = await Promise.all([
    call("start_batch", { lineTag: "main", targetAnchorSceneId: "", sceneIds: [] }),
    call("start_batch", { lineTag: "main" }),
  ]);
  expect(started.title).toBe("start_batch: main");
  // The stretch ends at the first anchor, s4, which makes four scenes in two chapters.
  expect(started.output).toMatch(/^批量已启动（batchId=batch-\w+-\w{6}，档位=smart，4 场 \/ 2 章，目标锚点=s4）：/);
  expect(started.output).toContain("  · [结局] 圆满");
  // What the tool hands out must be the very run that was stored.
  expect(batchOf(started)).toEqual(loadBatchRuns(projectPath)?.[0]);
  expect(batchOf(started)).toMatchObject({ lineTag: "main", chapterMap: { s1: "c0", s2: "c0", s3: "c1", s4: "c1" } });
  const refused = { output: expect.stringMatching(/^已有活跃批量（/), metadata: { ok: false } };
  expect(second).toMatchObject(refused);
  expect(await call("start_batch", { lineTag: "main" })).toMatchObject(refused);
  expect(await told("batch_status")).toContain("：0/4 场已完成。");

  // Prose in c0 finishes both of its scenes at once, so the next status call finds s1 and s2 by
  // itself and goes on with s3.
  write(0);
  const status = await call("batch_status");
  expect(status.output).toContain("：2/4 场已完成（对账新确认 2 场：s1, s2）。\n剩余 2 场：\n  · s3");
  expect(status.metadata).toMatchObject({ type: "batch_status", newlyDoneSceneIds: ["s1", "s2"], signals: [{}, {}] });
  // The chapter is suspended as a whole, so both s3 and s4 are listed.
  await markSuspendedChapterInBatch(contextOf(), "c1", { kind: "verify_exhausted", rounds: 3 });
  expect((await told("batch_status")).split("\n").slice(1, 3)).toEqual([
    expect.stringMatching(/^挂起 2 场.*s3, s4/),
    "",
  ]);
  // Prose that lands later outweighs the suspension: the scenes count as done and no longer as
  // passed over.
  write(1);
  expect(await told("batch_status")).toContain("\n全部场已完成——请调 end_batch");

  const ended = await call("end_batch", { outcome: "done" });
  expect(ended.output).toMatch(/^批量已收口（done）（batchId=.*，完成 4\/4 场）。\n接下来按收尾协议执行/);
  expect(ended.metadata).toMatchObject({ type: "batch_ended", batch: { status: "done" } });
  expect(await told("batch_status")).toMatch(/^当前无活跃批量（/);
  const nothing = { output: "当前无活跃批量可收口。", metadata: { ok: false } };
  expect(await call("end_batch", { outcome: "done" })).toMatchObject(nothing);

  // The next stretch begins behind the anchor.
  const next = await call("start_batch", { lineTag: "main" });
  expect(batchOf(next).orderedSceneIds).toEqual(["s5", "s6", "s7", "s8"]);
});

it("takes a chapter for done when its text waits for the author, and does not write it again unasked", async () => {
  await call("start_batch", { lineTag: "main" });
  write(0);
  // c0 already has prose on disk, so marking it as waiting changes nothing in the report. All four
  // scenes are done, but the waiting line names only s3 and s4.
  await markWaitingChapterInBatch(contextOf(), "c0");
  await markWaitingChapterInBatch(contextOf(), "c1");
  const waiting = "其中 2 场的正文已写好，作为章节候选等作者审阅，还没有落盘：s3, s4。";
  expect(await told("batch_status")).toContain(`：4/4 场已完成。\n${waiting}\n全部场已完成`);
  expect(await told("end_batch", { outcome: "done" })).toContain(`完成 4/4 场）。\n${waiting}\n接下来`);

  // Also a text that no batch has written.
  keepWaitingChapter(projectPath, {
    sessionId: "other",
    createdAt: "2026-01-01T00:00:00Z",
    data: { chapterId: "c1", episodeId: "e1", runId: "r", candidate: { content: "灯灭了。" } },
  });
  // s1 and s2 are on disk, s3 and s4 wait as a candidate of another session. The stretch therefore
  // begins at s5 and ends at the anchor s8.
  const next = await call("start_batch", { lineTag: "main" });
  expect(batchOf(next).orderedSceneIds).toEqual(["s5", "s6", "s7", "s8"]);
  expect(next.output).toContain("\n不在本批内：2 场的正文已写好");
  await call("end_batch", { outcome: "aborted" });
  // Scenes that are named outright are written again, even though their text is waiting.
  expect(batchOf(await call("start_batch", { sceneIds: ["s3", "s4"] })).orderedSceneIds).toEqual(["s3", "s4"]);
  await call("end_batch", { outcome: "aborted" });
  // Its run was broken off before anybody had judged it.
  const nothing = { currentNodeId: null, completedNodes: [], pendingNodes: [], artifacts: {}, errors: [] };
  const run = { runId: "r", status: "aborted" as const, ...nothing };
  // A kept run with status "aborted" for the same episode takes away the candidate's standing as
  // finished text, so the line starts at s3 again.
  writeKeptRun(projectPath, { sessionId: "other", episodeId: "e1", run, told: [] });
  expect(batchOf(await call("start_batch", { lineTag: "main" })).orderedSceneIds).toEqual(["s3", "s4"]);
  await call("end_batch", { outcome: "aborted" });
  // With the run and the candidate both gone, c1 is just a heading on disk. That an earlier batch
  // counted s3 and s4 as done does not keep them out.
  forgetKeptRun(projectPath, "e1");
  forgetWaitingChapter(projectPath, { chapterId: "c1", episodeId: "e1" });
  expect(batchOf(await call("start_batch", { lineTag: "main" })).orderedSceneIds).toEqual(["s3", "s4"]);
});

it("writes chapters that are only planned, and knows them once they have a file", async () => {
  planStory(12, { hasFiles: false });
  const started = await call("start_batch", { lineTag: "main" });
  // Without chapters the batch names its scenes after their episodes.
  expect(batchOf(started).chapterMap).toEqual({ s1: "e0", s2: "e0", s3: "e1", s4: "e1" });
  expect(started.output).toContain("（还没有章节）");
  // The chapters are registered while the batch is running and still says e0 and e1, so the status
  // call has to find c0 behind e0.
  planStory();
  write(0);
  expect(await told("batch_status")).toContain("：2/4 场已完成（对账新确认 2 场：s1, s2）。");
  // The episode id links the new chapter c1 to the scenes that the batch knows under e1.
  // Afterwards its map says c1.
  await markWaitingChapterInBatch(contextOf(), "c1", "e1");
  const status = await call("batch_status");
  expect(status.output).toContain("：4/4 场已完成。\n其中 2 场的正文已写好");
  expect(batchOf(status).chapterMap).toMatchObject({ s3: "c1", s4: "c1" });
});

it("writes the chapters that are asked for by their names, to their end", async () => {
  // Each batch is aborted at once, and as nothing is written in between, every call chooses from
  // the same unwritten scenes.
  const scenesOf = async (parameters: object) => {
    const { orderedSceneIds } = batchOf(await call("start_batch", parameters));
    await call("end_batch", { outcome: "aborted" });
    return orderedSceneIds;
  };
  // Names count chapters from 1, the index from 0: the second chapter is c1 with s3 and s4. The
  // order of the request does not matter, and digits and Chinese numerals both work.
  expect(await scenesOf({ sceneIds: ["第3章", "第二章"] })).toEqual(["s3", "s4", "s5", "s6"]);
  // A chapter as target means its last scene, here s6, and the stretch runs past the anchor s4 to
  // get there.
  expect(await scenesOf({ lineTag: "主线", targetAnchorSceneId: "第3章" })).toEqual([
    "s1",
    "s2",
    "s3",
    "s4",
    "s5",
    "s6",
  ]);
  // Twelve scenes make only six chapters.
  expect(await told("start_batch", { sceneIds: ["第30章"] })).toMatch(/^没有找到/);
});

it("writes a flashback in its chapter, not before the others", async () => {
  const file = join(projectPath, "project.yaml");
  const project = JSON.parse(readFileSync(file, "utf8"));
  // s3 and s5 move to time 0 while the others shift by one, so s1 is at 1 and s4 at 4. Sorted by
  // story time alone, s3 and s5 would come before s1.
  for (const scene of project.scene_graph.nodes)
    scene.storyTime = ["s3", "s5"].includes(scene.id) ? 0 : scene.storyTime + 1;
  writeFileSync(file, JSON.stringify(project));
  const scenesOf = async (parameters: object) => {
    const { orderedSceneIds } = batchOf(await call("start_batch", parameters));
    await call("end_batch", { outcome: "aborted" });
    return orderedSceneIds.join(" ");
  };
  expect(await scenesOf({ lineTag: "main" })).toBe("s1 s2 s3 s4");
  expect(await scenesOf({ sceneIds: ["第3章", "第二章"] })).toBe("s3 s4 s5 s6");
  // Up to a flashback, all chapters before it are written too.
  expect(await scenesOf({ targetAnchorSceneId: "s5" })).toBe("s1 s2 s3 s4 s5");
});

it("says so when nothing is left to write", async () => {
  // Only c0 and c1 are registered now. The files of the other chapters remain from the setup but
  // play no part.
  planStory(4);
  write(0);
  expect(await told("start_batch", { targetAnchorSceneId: "s2" })).toMatch(/^目标锚点「s2」已经写好。/);
  write(1);
  expect(await told("start_batch", { lineTag: "main" })).toMatch(/^线「main」上的 4 场都已写好/);
});

it("refuses what is too large, unclear or not allowed, and stores nothing", async () => {
  // From s1 to s9 are nine scenes, one more than allowed.
  expect(await told("start_batch", { targetAnchorSceneId: "s9" })).toMatch(/^批量场数 9 超过上限 8。/);
  expect(await told("start_batch", {})).toMatch(/^批量边界无法机械解析（no-selector）：/);
  expect(await told("start_batch", { lineTag: "main", gear: "turbo" })).toMatch(/^Error: /);
  // The refused call must not have changed the gear of the session on its way.
  expect(getSession(agents.leader.id)?.participationGear).toBe("smart");
  // A scene without an episode and one whose episode has no outline are refused alike, since
  // neither can be given a chapter. The scene has no title, so its id stands in for the name.
  for (const scene of [{ episodeId: undefined }, { episodeId: "e9" }]) {
    const node = { id: "s1", storyTime: 0, presentationOrder: { chapter: 0, pos: 0 }, role: "fork-point", ...scene };
    writeFileSync(join(projectPath, "project.yaml"), JSON.stringify({ scene_graph: { nodes: [node] } }));
    expect(await told("start_batch", { targetAnchorSceneId: "s1" })).toContain("  · s1「s1」\n可调 scene_graph_update");
  }
  // This file parses, but its scene graph has the wrong shape. The next one is not even YAML and
  // gets another message.
  writeFileSync(join(projectPath, "project.yaml"), "scene_graph: []");
  expect(await told("start_batch", { lineTag: "main" })).toMatch(/^project.yaml 无有效 scene_graph/);
  writeFileSync(join(projectPath, "project.yaml"), "a: [");
  expect(await told("start_batch", { lineTag: "main" })).toMatch(/^Cannot start batch: project.yaml at/);
  // project.yaml is still broken here, so the answer about the mode has to win over the one about
  // the file.
  updateSessionBehaviorMode(agents.leader.id, "discuss");
  expect(await told("start_batch", { lineTag: "main" })).toContain("讨论（discuss）行为模式");
  updateSessionPermissionMode(agents.leader.id, "readonly");
  expect(await told("start_batch", { lineTag: "main" })).toContain("只读（微操）模式");
  expect(loadBatchRuns(projectPath)).toEqual([]);
});

it("leaves a batch to its session, until that one is gone", async () => {
  const other = agents.runtime.createSession({ agentName: "writer", projectPath, mode: "auto" });
  await call("start_batch", { lineTag: "main" }, other.id);
  expect(await told("start_batch", { lineTag: "main" })).toMatch(/^已有批量正在其他会话进行（/);
  expect(await told("batch_status")).toMatch(/^本会话无活跃批量；/);
  expect(await told("end_batch", { outcome: "done" })).toBe("当前无活跃批量可收口。");

  // Deleting the session leaves its batch without an owner. Starting is still refused, but with a
  // message about a leftover batch.
  agents.runtime.deleteSession(other.id);
  expect(await told("start_batch", { lineTag: "main" })).toMatch(/^存在未收口的遗留批量（/);
  // Stamps a new assistant message the way a real one would be and returns its tag. The copy is
  // needed because stamping changes the message it is given.
  const tagOf = () => {
    const message = { id: "m", role: "assistant", content: "", createdAt: 0 } as const;
    const stamped: Parameters<typeof stampBatchOnMessage>[2] = { ...message };
    stampBatchOnMessage(projectPath, agents.leader.id, stamped);
    return stamped.batchKind;
  };
  // A leftover batch tags nothing until the leader takes it up, which the status call below does.
  expect(tagOf()).toBeUndefined();
  expect(await told("batch_status")).toContain("：0/4 场已完成。");
  expect(tagOf()).toBe("progress");
  // Not a value of the schema, but understood as "done", so the next message is tagged as the
  // report.
  await call("end_batch", { outcome: "completed" });
  expect(tagOf()).toBe("report");
  await call("start_batch", { lineTag: "main" });
  // Words that do not mean "done" abort the batch and clear the stamp.
  expect(await told("end_batch", { outcome: "enough" })).toMatch(/^批量已中止（aborted）/);
  expect(tagOf()).toBeUndefined();
});

it("asks the author as much as they wish, from the next scene on", async () => {
  // The protocol comes at once: the leader must not write on by the rules of another gear.
  expect(await told("start_batch", { lineTag: "main", gear: "steer" })).toContain("\nsteer 档（掌舵）：");
  expect(await told("batch_status")).toContain("启动档位=steer）");
  expect(await told("set_participation_gear", { gear: "balanced", balancedAskCategories: ["direction_turn"] })).toBe(
    "参与档位已设置为 balanced（下一轮/下一场生效）。balanced 圈定必问类别：direction_turn。请向作者确认已切换。",
  );
  // The batch remembers the gear it started with, while the protocol follows the current gear of
  // the session.
  const status = await told("batch_status");
  expect(status).toContain("启动档位=steer，会话当前档位=balanced（已切档））");
  expect(status).toContain("\nbalanced 档（平衡）：");
  expect(await told("set_participation_gear", { gear: "hands_off", trustAdjudication: true })).toContain(
    "灰区处置 trustAdjudication=true（信裁决器初审；BLOCK 硬违规仍必停）。",
  );
  // No categories are given this time, so the ones chosen earlier still hold, even after the
  // detour through hands_off.
  expect(await told("set_participation_gear", { gear: "balanced" })).toContain("必问类别：direction_turn。");
  expect(await told("set_participation_gear", {})).toMatch(/^Error: /);
  expect(await told("set_participation_gear", { gear: "smart" }, "gone")).toBe("会话不存在，无法设置档位。");
});

it("tags the messages of a batch and tells the leader how to write one", async () => {
  await call("start_batch", { lineTag: "main" });
  await agents.runtime.sendMessage({
    sessionId: agents.leader.id,
    content: "继续",
    abortSignal: new AbortController().signal,
  });
  const { messages = [] } = getSession(agents.leader.id) ?? {};
  // The protocol reaches the model in a state note, next to what the author wrote. Only the reply
  // carries the batch tag.
  expect(messages.find(({ kind }) => kind === "session_state_note")?.content).toContain("## 批量写作协议");
  expect(messages.map(({ role, batchKind }) => [role, batchKind])).toEqual([
    ["user", undefined],
    ["user", undefined],
    ["assistant", "progress"],
  ]);
});
