/*
 * Runs the suspension helpers against a real batch file in the project of a runtime that is
 * started anew for each test. The first test drives the streak counter with a fake clock, the
 * table compares the lines that explain a suspension, and the last two store a batch, mark its
 * chapters and read the file again. The streaks sit in a map of the module and outlast a test, so
 * the tests that bump one also see it cleared.
 */
import type { BatchRunState, ResearchSuspension } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { loadBatchRuns, upsertBatchRun } from "../batch-records/batch-file";
import type { ToolContext } from "../contracts/tool";
import {
  abandonChapterForHardStop,
  bumpSuspensionStreak,
  clearSuspensionStreak,
  formatResearchSuspensionDetail,
  markSuspendedChapterInBatch,
  markWaitingChapterInBatch,
  peekSuspensionStreak,
} from "./suspension";

const HOUR = 60 * 60 * 1000;
let agents: AgentRuntimeInTest;
let ctx: ToolContext;
beforeEach(() => {
  agents = startAgentRuntime();
  const { projectPath, leader, runtime } = agents;
  ctx = { projectPath, sessionId: leader.id, abort: new AbortController().signal, skillExecutor: runtime };
});
// Real timers come back here and not at the end of a test, so that a failed expectation cannot
// leave the clock faked for the next one.
afterEach(() => {
  vi.useRealTimers();
  agents.close();
});

it("counts suspensions in a row, and forgets them after a day", () => {
  vi.useFakeTimers();
  expect(bumpSuspensionStreak("s", "e1")).toBe(1);
  vi.advanceTimersByTime(10 * HOUR);
  expect(bumpSuspensionStreak("s", "e1")).toBe(2);
  expect([peekSuspensionStreak("s", "e2"), peekSuspensionStreak("t", "e1")]).toEqual([0, 0]);
  // Age is counted from the latest bump. The 10 hours before kept the streak, but 25 are past the
  // limit of 24, so the count of 2 is dropped and the next bump gives 1.
  vi.advanceTimersByTime(25 * HOUR);
  expect(bumpSuspensionStreak("s", "e1")).toBe(1);
  clearSuspensionStreak("s", "e1");
  expect(peekSuspensionStreak("s", "e1")).toBe(0);
});

const contradiction: ResearchSuspension = { kind: "research_contradiction", rounds: 1 };
const exhausted: ResearchSuspension = { kind: "verify_exhausted", rounds: 3 };
const deviation = { scene_ref: "s1", plan_says: "下雪", brief_says: "下雨", reason: "时值六月" };

it.each<[ResearchSuspension, string[]]>([
  [exhausted, ["  ·（挂起载荷未附缺漏清单——防御性兜底形态，正常路径不应出现）"]],
  [{ ...exhausted, gaps: [{ desc: "谁有钥匙", source_hint: "第三章" }] }, ["  · 缺漏：谁有钥匙（补查线索：第三章）"]],
  [contradiction, ["  ·（证据清单为空——核查器升级判定，见日志）"]],
  [
    {
      ...contradiction,
      evidence: { contradictions: [{ desc: "他已经死了", severity: "contradiction" }], deviations: [deviation] },
    },
    ["  · 矛盾：他已经死了", "  · 偏离：s1——计划 下雪 / 写手拟 下雨（时值六月）"],
  ],
])("says why a chapter was not begun", (suspension, details) => {
  const [head, ...lines] = formatResearchSuspensionDetail(suspension);
  expect(head).toContain(suspension.kind);
  expect(lines).toEqual(details);
});

/**
 * Scenes s3 and s4 share chapter c2, and s4 is suspended from the start, so marking c2 meets one
 * new scene and one old one.
 */
const batch = (): BatchRunState => ({
  batchId: "b1",
  createdAt: 1,
  orderedSceneIds: ["s1", "s3", "s4"],
  doneSceneIds: [],
  gear: "smart",
  status: "running",
  suspendedSceneIds: ["s4"],
  chapterMap: { s1: "c1", s3: "c2", s4: "c2" },
});
const stored = () => loadBatchRuns(ctx.projectPath)?.[0];

it("lets the batch go on with the other chapters", async () => {
  expect(await markSuspendedChapterInBatch(ctx, "c2", contradiction)).toEqual([]);
  upsertBatchRun(ctx.projectPath, batch());
  expect(await markSuspendedChapterInBatch(ctx, undefined, contradiction)).toEqual([]);
  expect(await markSuspendedChapterInBatch(ctx, "c9", contradiction)).toEqual([]);
  expect(await markSuspendedChapterInBatch(ctx, "c2", contradiction)).toEqual([
    "批量标记：本章 2 场已标挂起（矛盾/偏离）——批量继续其他章，作者决断后重写本章。",
  ]);
  // The notice counted both scenes of c2, yet only s3 was added, behind s4. With nothing left to
  // add, the next call writes nothing and returns no notice.
  expect(stored()?.suspendedSceneIds).toEqual(["s4", "s3"]);
  expect(await markSuspendedChapterInBatch(ctx, "c2", exhausted)).toEqual([]);

  // Written after all: it waits for the author, and the batch has done its part.
  await markWaitingChapterInBatch(ctx, "c2");
  expect(stored()).toMatchObject({ doneSceneIds: ["s3", "s4"], waitingSceneIds: ["s3", "s4"] });
});

it("gives a hopeless chapter up, with or without a batch", async () => {
  const given = { ctx, chapterId: "c1", episodeId: "e1", reason: "同章连续 2 次出发核查挂起" };
  // Without this bump the streak would be 0 anyway, and the check for clearing would prove
  // nothing.
  bumpSuspensionStreak(ctx.sessionId, "e1");
  const notice = ["", expect.stringContaining("【本章已终弃】同章连续 2 次出发核查挂起——")];
  expect(await abandonChapterForHardStop(given)).toEqual(notice);
  expect(peekSuspensionStreak(ctx.sessionId, "e1")).toBe(0);
  upsertBatchRun(ctx.projectPath, batch());
  expect(await abandonChapterForHardStop({ ...given, ctx: { ...ctx, skillExecutor: undefined } })).toEqual(notice);
  expect(stored()?.suspendedSceneIds).toEqual(["s4", "s1"]);
});
