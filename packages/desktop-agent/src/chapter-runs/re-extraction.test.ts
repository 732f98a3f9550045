/*
 * Takes a chapter through re-extraction in a runtime over a sample project on disk, where two
 * scripted nodes stand for the chain's extraction segment. The first node notes the artifacts it
 * starts with, calls the model, writes one world slice and leaves behind what the test has put in
 * `found` and `failedAxes`. Each test changes the chapter's file, project.yaml or the mocks, then
 * compares the result it gets back. The variables are shared by the tests, so `beforeEach` has to
 * set them back.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Chapter, ProjectDocument } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { nodeOf, scriptedChain, worldSliceOf } from "../../../../tests/support/scripted-chain";
import type { ChapterChain } from "../contracts/chapter-chain";
import type { ToolDefinition } from "../contracts/tool";
import { toolRegistry } from "../tools/tool-registry";

/**
 * Registered once for the whole file. A test decides through `metadata.ok` whether the slice
 * counts as written.
 */
const writeSlice = vi.fn<ToolDefinition["execute"]>();
toolRegistry.register({
  id: "write_world_events",
  class: "read",
  description: "",
  parameters: z.object({}),
  execute: writeSlice,
});

/** What the segment starts from, and what its nodes leave besides the world state. */
let given: Record<string, unknown>;
let found: Record<string, unknown>;
let failedAxes: string[] | undefined;
/**
 * The second node rejects whenever it is run. Re-extraction drops it by its id, so a result with
 * `ok: true` also shows that it was left out.
 */
const buildExtractionSegment = vi.fn<ChapterChain["buildExtractionSegment"]>(({ llmDeps, writeWorldEvents }) => [
  {
    id: "world-merge-node",
    node: nodeOf(async ({ run, requirement: episodeId }) => {
      // A copy, because `found` is later assigned into the same artifacts and would otherwise show
      // up in what the segment was given.
      given = { ...run.artifacts };
      const { generate, signal = new AbortController().signal, ...options } = llmDeps;
      await generate({ messages: [], systemPrompt: "", tools: [], abort: signal, ...options });
      const writeErrors: string[] = [];
      // A failed write becomes an entry in the artifact instead of breaking off the node, so the
      // run still ends and the fault has to be read from `writeErrors`.
      await writeWorldEvents(worldSliceOf(episodeId)).catch(({ message }) => writeErrors.push(message));
      Object.assign(run.artifacts, found);
      return { stateKey: "world_state.events", artifact: { writes: [{}], totalPatches: 4, writeErrors, failedAxes } };
    }),
  },
  { id: "feedback-ledger-node", node: nodeOf(() => Promise.reject(new Error("no reviews"))) },
]);

let agents: AgentRuntimeInTest;
let project: ProjectDocument;
let chapter: Chapter;
// The node reads `found` and `failedAxes` only when it runs, so a test may still set them after
// the runtime has started.
beforeEach(() => {
  writeSlice.mockReset().mockResolvedValue({ title: "", output: "", metadata: { ok: true } });
  found = {};
  failedAxes = undefined;
  agents = startAgentRuntime(scriptedChain([], { buildExtractionSegment }));
  project = makeSampleProject({ folder: agents.projectPath, chapters: 3 });
  chapter = project.novel!.chapters[1]!;
});
afterEach(() => agents.close());

const reExtract = (chapterId = chapter.id, abort?: AbortSignal) =>
  agents.runtime.reExtractChapter(agents.leader.id, { chapterId, abort });
const writeChapter = (text: string) => writeFileSync(join(agents.projectPath, chapter.sections[0]!.content_file), text);
/**
 * Replaces every occurrence in the raw text of project.yaml. A `from` that does not occur leaves
 * the document as it was.
 */
const changeDocument = (from: string, to: string) => {
  const file = join(agents.projectPath, "project.yaml");
  writeFileSync(file, readFileSync(file, "utf8").replaceAll(from, to));
};

it("reads the chapter back as it stands on disk", async () => {
  // The front matter is cut off before counting. Four characters and the full stop make 5, the
  // space and the line break count for nothing.
  writeChapter("---\norder: 1\n---\n夜雨 落了。\n");
  changeDocument(
    "novel:\n",
    "novel:\n  story_decisions: [{ id: d1, summary: 剑留在塔里, reason: 伏笔, risk: 无, status: decided, createdAt: '2031' }]\n",
  );
  const patch = { field: "world_setting", action: "merge", data: {}, fieldVersion: 2, generatedBy: "story-sync-agent" };
  // `actionsProduced` is no number, so `promiseActions` is expected to be 0, and so is
  // `driftWarnings`, for which there is no artifact at all.
  found = {
    promise_emergence: { gapsDetected: 2, actionsProduced: "many" },
    arc_emergence: { beats: [{}, {}, {}] },
    emotion_verify_result: { degraded: true },
    "story.sync": { runId: "sync-1", summary: "雨夜的规矩", patches: [patch] },
  };
  const episodeId = project.episode_outlines![1]!.id;
  expect(await reExtract()).toEqual({
    ok: true,
    chapterId: chapter.id,
    episodeId,
    wordCount: 5,
    stats: {
      worldWrites: 1,
      worldPatches: 4,
      worldWriteErrors: 0,
      promiseGaps: 2,
      promiseActions: 0,
      arcBeats: 3,
      driftWarnings: 0,
      emotionDegraded: true,
    },
    storySync: { runId: "sync-1", chapterId: chapter.id, summary: "雨夜的规矩", patches: [patch] },
  });
  expect(given).toMatchObject({
    "draft.initial": { title: chapter.title, text: "夜雨 落了。\n", wordCount: 5, chapterId: chapter.id },
    chapter_brief_input: { episodeId },
    story_decisions: [{ id: "d1" }],
    asset_cards: project.asset_cards,
    outline_phases: project.outline_v2?.phases,
  });
  expect(agents.generate.mock.lastCall![0]).toMatchObject({
    lane: "background",
    sessionId: agents.leader.id,
    taskType: "extraction",
  });
});

it("does not pass for done when the world state was not written", async () => {
  writeSlice.mockResolvedValue({ title: "", output: "写入失败: disk full", metadata: { ok: false } });
  expect(await reExtract()).toMatchObject({
    ok: false,
    reason: "1 个 world-state slice 写入失败（详见日志）——可重试重提取",
    stats: { worldWriteErrors: 1 },
  });
  // The write succeeds again, so that the unread axes are the only fault left.
  writeSlice.mockResolvedValue({ title: "", output: "", metadata: { ok: true } });
  // Named in the reverse of the expected order: the reason follows the order of the axis schema,
  // not that of the artifact.
  failedAxes = ["factional", "physical"];
  expect(await reExtract()).toMatchObject({
    ok: false,
    reason: "世界状态的物理、势力轴没有读成，这部分记录缺失——可重新提取",
  });
  // `failedAxes` is still set, yet the reason tells of the abort alone, since an error that is
  // thrown skips the summary of the artifacts.
  expect(await reExtract(chapter.id, AbortSignal.abort())).toMatchObject({ ok: false, reason: "已中断（abort）" });
  agents.generate.mockRejectedValueOnce(new Error("no model"));
  expect(await reExtract()).toMatchObject({ ok: false, reason: "重提取执行失败：no model" });
});

it("refuses a chapter that it cannot read or place", async () => {
  const refusal = async (chapterId?: string) => (await reExtract(chapterId)).reason;
  expect(await refusal("第99章")).toBe("章 第99章 未注册（novel.chapters 无此 id）——请先在工作台建章");
  writeChapter("---\norder: 1\n---\n\n");
  expect(await refusal()).toBe("章正文为空（剥 frontmatter 后无内容）——无可提取");

  const file = chapter.sections[0]!.content_file;
  // The later replacement looks for the path that this one puts in, so the two cannot change
  // places.
  changeDocument(file, "chapters/gone.md");
  expect(await refusal()).toBe("章正文文件不可读（chapters/gone.md）");
  changeDocument("chapters/gone.md", "../gone.md");
  expect(await refusal()).toBe("章文件路径越界（../gone.md）——拒绝读取");
});
