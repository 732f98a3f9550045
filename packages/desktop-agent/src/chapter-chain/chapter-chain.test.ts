import {
  assembleChapterChainArtifacts,
  buildChapterAccept,
  type ChainEvent,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { letAgentsAsk } from "../../../../tests/support/agents-over-http";
import { type ModelServer, startModelServer } from "../../../../tests/support/model-server";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { ChainRunOptions } from "../contracts/chapter-chain";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { generate } from "../model-calls/generate";
import { setTaskSlotResolver } from "../model-calls/task-slots";
import { logger } from "../runs/logger";
import { createChapterChain } from "./chapter-chain";
import { deriveCheckpointPolicy } from "./checkpoint-policy";
import { buildPhase1Prompt, castDeclarationPrompt } from "./writer/phase-prompts";
import { WRITER_READONLY_TOOL_IDS } from "./writer/research-tools";

useShippedPrompts();

const ROLES = [
  "brief-reviewer-agent",
  "draft-writer-agent",
  "retrieval-agent",
  "multi-review-agent",
  "completeness-verify-agent",
  "route-agent",
  "revision-optimizer-agent",
  "revision-guard-agent",
];

let server: ModelServer;
let agents: AgentRuntimeInTest;
let project: ProjectDocument;
let episodeId: string;
/** What each role says, in turn. Then it repeats the example of its own prompt, which so proves to be a good reply. */
let replies: Record<string, string[]>;
/** The roles in the order in which they were asked. */
let asked: string[];
/** The provider refuses every request from this role's first on. */
let downFrom: string | undefined;

beforeEach(async () => {
  server = await startModelServer();
  letAgentsAsk(server);
  agents = startAgentRuntime(createChapterChain());
  agents.generate.mockImplementation(generate);
  project = makeSampleProject({ folder: agents.projectPath, chapters: 4 });
  episodeId = project.episode_outlines!.at(-1)!.id;
  answerTools(Object.fromEntries(WRITER_READONLY_TOOL_IDS.map((id) => [id, () => ({})])));

  asked = [];
  downFrom = undefined;
  const prompts = await Promise.all(ROLES.map(async (role) => ({ role, ...(await loadAgentPrompt(role)) })));
  server.answer(({ prompt }) => {
    const { role, system } = prompts.find(({ system }) => prompt.startsWith(system.trim()))!;
    asked.push(role);
    if (downFrom && asked.includes(downFrom)) return { status: 401, message: "no such account" };
    return replies[role]?.shift() ?? exampleIn(system);
  });
  replies = {
    "draft-writer-agent": [
      exampleIn(buildPhase1Prompt()),
      JSON.stringify({ title: "靠岸", text: `灯灭了。\n\n${FAULT}\n\n船靠了岸。` }),
      exampleIn(castDeclarationPrompt()),
      JSON.stringify({ title: "", text: "", passageText: "他把信纸折了起来。" }),
    ],
    "retrieval-agent": [RESEARCH_PASSES],
  };
});
afterEach(async () => {
  setTaskSlotResolver(() => undefined);
  vi.restoreAllMocks();
  agents.close();
  await server.close();
});

const exampleIn = (text: string) => text.match(/^\{".*\}$/m)![0];

/** The example of the reviewer's prompt quotes it. */
const FAULT = "原来她从一开始就在骗他。";
const RESEARCH_PASSES = JSON.stringify({
  checklist: { entities_checked: true, sources_grounded: true, gaps_cleared: true, contradictions_zero: true },
  pass: true,
  gaps: [],
  suggestions: [],
  archive_issues: [],
});
const PLAN_PASSES = JSON.stringify({ verdict: "通过", summary: "能写", findings: [] });
const GUARD_PASSES = JSON.stringify({ verdict: "clean", findings: [], summary: "意思没有变" });
const ACCEPTED = JSON.stringify({ decision: "accept_as_truth", reason: "改好了" });

function writeChapter(options: ChainRunOptions = {}) {
  const artifacts = assembleChapterChainArtifacts(project, episodeId, { goal: "船靠岸之前把信对上" });
  const { episode_outlines: episodeOutlines, novel } = project;
  const place = { episodeId, episodeOutlines, novelChapters: novel?.chapters };
  return agents.runtime.runChapterChain(
    agents.leader.id,
    { ...artifacts },
    {
      requirement: episodeId,
      mode: deriveCheckpointPolicy("suggest"),
      onAccept: (finished, { nowISO }) => buildChapterAccept(finished, { nowISO, ...place }),
      ...options,
    },
  );
}
const goOn = { fromSnapshot: true };

/** One lap more than needed for the plan, and one for the text. */
async function writeAndRevise(options?: ChainRunOptions) {
  const firstVerdict = async (role: string) => exampleIn((await loadAgentPrompt(role)).system);
  replies["brief-reviewer-agent"] = [await firstVerdict("brief-reviewer-agent"), PLAN_PASSES];
  replies["revision-guard-agent"] = [GUARD_PASSES];
  replies["route-agent"] = [await firstVerdict("route-agent"), ACCEPTED];
  return writeChapter(options);
}

it("revises plan and text until both may pass, waits for the author, and hands over what they made of it", async () => {
  setTaskSlotResolver((slot) => (slot === "writer-draft" ? { keyId: "k", modelId: "pen" } : undefined));
  const events: ChainEvent[] = [];
  const paused = await writeAndRevise({ emitChainEvent: (event) => events.push(event) });
  expect(paused).toMatchObject({
    status: "paused",
    pausedStage: "final",
    routeDecision: { decision: "accept_as_truth" },
    draftTitle: "靠岸",
    draftContent: "灯灭了。\n\n他把信纸折了起来。\n\n船靠了岸。",
    briefContent: { goal: "船靠岸之前把信对上", recompileHints: [{ dimension: "info-gap-control" }] },
    reviewSummary: { verdict: "revise", loopCount: 1, capExhausted: false },
    lintReport: "去味终态：0 命中（干净）。",
    errors: [],
  });
  expect(paused).not.toHaveProperty("chapter_accept");
  const told = events.flatMap(({ type, data }) =>
    type === "chain-node-artifact" && data.summary.kind === "line" ? [data.summary.line] : [],
  );
  expect(told).toEqual([
    "直通（no-review-latest）",
    "整章交付《靠岸》：21 字",
    "保义护栏：clean（整章路径跳过） · 发现 0 条——整章路径（无段落级 revision_intent），护栏跳过",
    "去味扫描：0 命中",
    "选区改稿意图：收紧这一段，让信纸自己说话",
    "段落级修订产出：9 字（待保义护栏 splice）",
    "保义护栏：clean · 发现 0 条——意思没有变",
    "去味扫描：0 命中",
  ]);
  const written = events.flatMap(({ type, data }) =>
    type === "chain-delta" && data.phase === "writing" ? [data.delta] : [],
  );
  expect(written.join("")).toContain(FAULT);

  // Only the writer has a model of its own here. Its research borrows that one, and is still counted as research.
  const calls = agents.generate.mock.calls.map(([{ taskType, modelRef, sessionKey }]) => [
    taskType,
    modelRef?.modelId,
    sessionKey?.split(":").at(-1),
  ]);
  expect(calls.slice(2, 7)).toEqual([
    ["writer-selfcheck", "pen", "writer"],
    ["writer-selfcheck", "pen", "verify"],
    ["writer-draft", "pen", "writer"],
    ["writer-draft", "pen", "writer"],
    ["multi-review", undefined, undefined],
  ]);

  const requests = asked.length;
  const edited = "灯灭了。\n\n船靠了岸，没有人下来。";
  const accepted = await writeChapter({ resume: { ...goOn, editedDraft: edited } });
  expect(accepted).toMatchObject({
    status: "completed",
    chapter_accept: { chapterId: project.novel!.chapters.at(-1)!.id, candidate: { title: "靠岸", content: edited } },
  });
  expect(asked).toHaveLength(requests);
});

it("asks every role with its whole prompt, and leaves no variable of it open", async () => {
  const warn = vi.spyOn(logger, "warn");
  await writeAndRevise();
  expect(new Set(asked)).toEqual(new Set(ROLES));
  expect(warn.mock.calls).toEqual([]);
  for (const { body, prompt } of server.requests) {
    expect(body.messages?.filter(({ content, tool_calls }) => !content && !tool_calls)).toEqual([]);
    expect(prompt).not.toMatch(/\{\{|undefined|\[object/);
  }
});

it("keeps the draft when the provider fails, and goes on from there without taking the text as judged", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  replies["brief-reviewer-agent"] = [PLAN_PASSES];
  downFrom = "multi-review-agent";
  const failed = await writeChapter();
  expect(failed).toMatchObject({ status: "error", reviewVerdict: "escalate", draftTitle: "靠岸" });
  expect(failed.errors).toEqual([expect.stringMatching(/^node "route-agent" error: .*no such account/)]);
  expect(failed).not.toHaveProperty("chapter_accept");
  expect(failed).not.toHaveProperty("derivationStale");

  downFrom = undefined;
  replies["route-agent"] = [JSON.stringify({ decision: "escalate", reason: "没有审过" })];
  const resumed = await writeChapter({ resume: goOn });
  expect(resumed).toMatchObject({ status: "paused", escalatePause: true, draftText: failed.draftText });
  expect(asked.at(-1)).toBe("route-agent");
});
