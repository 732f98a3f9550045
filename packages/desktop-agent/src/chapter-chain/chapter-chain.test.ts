/*
 * Plays whole chapter runs through the agent runtime, with a local model server that answers for
 * each role and with tools answered in memory. A test first scripts roles.replies or sets
 * roles.downFrom, then calls writeChapter and looks at the returned state, the emitted events and
 * the roles that were asked. A second writeChapter with goOn continues from where the first one
 * paused or failed, so the order of calls within a test matters. Everything is set up anew for
 * each test, since runs leave their state behind in the runtime.
 */
import {
  assembleChapterChainArtifacts,
  buildChapterAccept,
  type ChainEvent,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { letAgentsAsk } from "../../../../tests/support/agents-over-http";
import {
  ACCEPTED,
  type ChapterRoles,
  FAULT,
  GUARD_PASSES,
  PLAN_PASSES,
  playChapterRoles,
  READING_ROLES,
  WRITING_ROLES,
} from "../../../../tests/support/chapter-roles";
import { type ModelServer, startModelServer } from "../../../../tests/support/model-server";
import { asRead } from "../../../../tests/support/node-text";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { ChainRunOptions } from "../contracts/chapter-chain";
import { chapterExtraction } from "../extraction/chapter-extraction";
import { generate } from "../model-calls/generate";
import { setTaskSlotResolver } from "../model-calls/task-slots";
import { logger } from "../runs/logger";
import { createChapterChain } from "./chapter-chain";
import { deriveCheckpointPolicy } from "./checkpoint-policy";
import { WRITER_READONLY_TOOL_IDS } from "./writer/research-tools";

useShippedPrompts();

let server: ModelServer;
let agents: AgentRuntimeInTest;
let project: ProjectDocument;
let episodeId: string;
let roles: ChapterRoles;

beforeEach(async () => {
  server = await startModelServer();
  letAgentsAsk(server);
  agents = startAgentRuntime(createChapterChain({ extraction: chapterExtraction }));
  // The mock passes on to the real generate, so requests still reach the server while their
  // arguments can be looked up afterwards.
  agents.generate.mockImplementation(generate);
  project = makeSampleProject({ folder: agents.projectPath, chapters: 4 });
  // The last of the four chapters is the one written, so that it has earlier ones to build on.
  episodeId = project.episode_outlines!.at(-1)!.id;
  // LEDGERS is spread last, so its answers replace the empty ones wherever a tool id is in both.
  answerTools({ ...Object.fromEntries(WRITER_READONLY_TOOL_IDS.map((id) => [id, () => ({})])), ...LEDGERS });

  roles = await playChapterRoles(server);
});
afterEach(async () => {
  // The resolver outlives a single test. Without this the model that one test assigns would show
  // up in the next.
  setTaskSlotResolver(() => undefined);
  vi.restoreAllMocks();
  agents.close();
  await server.close();
});

/** What the readers of an accepted text ask of the ledgers, which hold one thing that the story has kept back. */
const ok = () => ({ ok: true, applied: true });
/**
 * The objective value and the one that the reader perceives differ, and that difference is what
 * makes this something kept back.
 */
const heldBack = {
  subjectId: "柳三娘",
  path: "/knows/临州",
  op: "replace",
  axis: "cognitive",
  source: "derived",
  storyTime: 1,
  value: { objective: "去过", reader_perceived: "没去过" },
};
/**
 * The queries give just enough to be read as an answer. The writing tools only confirm and store
 * nothing, so no test can read a ledger entry back.
 */
const LEDGERS = {
  query_world_slice: () => ({ ok: true, slices: [{ patches: [heldBack] }] }),
  query_promise: () => ({ ok: true, promises: [], beats: [] }),
  query_arc: () => ({ ok: true, beats: [] }),
  write_world_events: ok,
  promise_ledger_update: ok,
  arc_ledger_update: ok,
  materialize_chapter_summary: ok,
  record_episode_mentions: ok,
  feedback_ledger_write: ok,
};

/**
 * The policy for "suggest" pauses at "final", so a first call that goes well ends there without an
 * acceptance, and a second call with goOn is needed to complete the chapter. The options are
 * spread last, so a test can add to the defaults or replace them.
 */
function writeChapter(options: ChainRunOptions = {}) {
  const artifacts = assembleChapterChainArtifacts(project, episodeId, { goal: "船靠岸之前把信对上" });
  const place = { episodeId, document: project };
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
  // The shipped example of each reviewer asks for changes and comes first, and the reply that
  // passes comes second. This makes one lap back for the plan and one for the text.
  roles.replies["brief-reviewer-agent"] = [roles.exampleOf("brief-reviewer-agent"), PLAN_PASSES];
  // One reply is enough, although the guard reports twice: a chapter that was written whole has
  // nothing to be compared with, so the model is asked only about the revision.
  roles.replies["revision-guard-agent"] = [GUARD_PASSES];
  roles.replies["route-agent"] = [roles.exampleOf("route-agent"), ACCEPTED];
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
  // The route has already accepted the text, but the author has not: the acceptance is built only
  // once the run goes on past the final pause.
  expect(paused).not.toHaveProperty("chapter_accept");
  // Summaries of another kind than "line" are left out, so the list below is not every artifact of
  // the run.
  const told = events.flatMap(({ type, data }) => {
    const summary = type === "chain-node-artifact" && asRead(data.summary);
    return summary && summary.kind === "line" ? [summary.line] : [];
  });
  // Two laps of the same four steps: what to change, the writing, the guard, the scan. The first
  // lap counts the whole chapter with 21 characters. The second counts only the paragraph it
  // replaced, and 他把信纸折了起来。 has 9 with its full stop.
  expect(told).toEqual([
    "没有要改的，直接写稿",
    "整章交付《靠岸》：21 字",
    "保义护栏：整章写成，不必比对",
    "去味扫描：0 命中",
    "选区改稿意图：收紧这一段，让信纸自己说话",
    "段落级修订产出：9 字（待保义护栏放行）",
    "保义护栏：通过 · 发现 0 条——意思没有变",
    "去味扫描：0 命中",
  ]);
  // The pieces are joined before the search, because the stream may break a sentence anywhere.
  // FAULT was streamed with the first draft and is gone from the paused text.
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
  // The slice starts after the two calls that come before the writer's. The research and its check
  // share a task type and a model, and only the last part of the session key tells them apart. The
  // review has neither a model nor a session key of its own.
  expect(calls.slice(2, 7)).toEqual([
    ["writer-selfcheck", "pen", "writer"],
    ["writer-selfcheck", "pen", "verify"],
    ["writer-draft", "pen", "writer"],
    ["writer-draft", "pen", "writer"],
    ["multi-review", undefined, undefined],
  ]);

  // Emptied so that the last expectation sees only the roles asked after the pause.
  roles.asked.length = 0;
  // The author's edit goes into the acceptance word for word under the title of the draft. It is
  // not revised or reviewed again: only the reading roles are asked.
  const edited = "灯灭了。\n\n船靠了岸，没有人下来。";
  const accepted = await writeChapter({ resume: { ...goOn, editedDraft: edited } });
  expect(accepted).toMatchObject({
    status: "completed",
    chapter_accept: { chapterId: project.novel!.chapters.at(-1)!.id, candidate: { title: "靠岸", content: edited } },
  });
  expect(new Set(roles.asked)).toEqual(new Set(READING_ROLES));
});

it("asks every role with its whole prompt, and leaves no variable of it open", async () => {
  const warn = vi.spyOn(logger, "warn");
  await writeAndRevise();
  await writeChapter({ resume: goOn });
  // It takes both runs to reach every role, as the reading ones are asked only after the final
  // pause.
  expect(new Set(roles.asked)).toEqual(new Set([...WRITING_ROLES, ...READING_ROLES]));
  expect(warn.mock.calls).toEqual([]);
  for (const { body, prompt } of server.requests) {
    // A message without content is fine when it carries tool calls. One with neither would be an
    // empty turn.
    expect(body.messages?.filter(({ content, tool_calls }) => !content && !tool_calls)).toEqual([]);
    // Besides open variables, this finds values that were missing or were put into the text as
    // bare objects.
    expect(prompt).not.toMatch(/\{\{|undefined|\[object/);
  }
});

it("keeps the draft when the provider fails, and goes on from there without taking the text as judged", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  // The review fails first, but that does not end the run: it counts as the verdict "escalate".
  // The run ends at route-agent, the next role that needs the model, and so that is the only error
  // listed.
  roles.downFrom = "multi-review-agent";
  const failed = await writeChapter();
  expect(failed).toMatchObject({ status: "error", reviewVerdict: "escalate", draftTitle: "靠岸" });
  expect(failed.errors).toEqual([expect.stringMatching(/^node "route-agent" error: .*no such account/)]);
  expect(failed).not.toHaveProperty("chapter_accept");
  expect(failed).not.toHaveProperty("derivationStale");

  roles.downFrom = undefined;
  // The provider answers again, but the route still declines to accept. The run therefore pauses
  // for the author with the very draft of the failed run, and no role is asked after route-agent.
  roles.replies["route-agent"] = [JSON.stringify({ decision: "escalate", reason: "没有审过" })];
  const resumed = await writeChapter({ resume: goOn });
  expect(resumed).toMatchObject({ status: "paused", escalatePause: true, draftText: failed.draftText });
  expect(roles.asked.at(-1)).toBe("route-agent");
});

it("ends well when no model reads the accepted text, and names what the ledgers lack", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];
  await writeChapter();
  // Set only after the first run has paused, so that writing and judging succeed and the reading
  // breaks off at this role. The chapter is completed all the same, with one error for each group
  // of records that is missing.
  roles.downFrom = "event-extractor-cognitive";
  expect(await writeChapter({ resume: goOn })).toMatchObject({
    status: "completed",
    chapter_accept: { candidate: { title: "靠岸" } },
    errors: [
      "世界状态的认知、情绪、关系、势力轴没有读成，这部分记录缺失——可重新提取",
      "伏笔、弧的进展、设定的变化没有读成，这部分记录缺失——可重新提取",
    ],
  });
});

it("has a text judged again after a pause in a later lap", async () => {
  // A guard reply that is valid in all but its verdict. Under "suggest" a soft violation pauses
  // the run, and this happens in the second lap, since the first has nothing to compare.
  const held = { ...JSON.parse(GUARD_PASSES), verdict: "soft-violation" };
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["revision-guard-agent"] = [JSON.stringify(held)];
  roles.replies["route-agent"] = [roles.exampleOf("route-agent"), ACCEPTED];
  expect(await writeChapter()).toMatchObject({ status: "paused", pausedStage: "revision-guard" });
  roles.asked.length = 0;
  expect(await writeChapter({ resume: goOn })).toMatchObject({ status: "paused", pausedStage: "final" });
  // The first lap already had its review, but of the text before the revision. Taking that one
  // over after the pause would let the revised text through unjudged.
  expect(roles.asked).toContain("multi-review-agent");
});
