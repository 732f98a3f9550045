/*
 * Drives the agent runtime through its leader notifications and checks which event messages land
 * in the leader's conversation and what the calls return. A fresh runtime is started before each
 * test, so queues and the records of what was told begin empty. The tests first hold a leader turn
 * open where they need a busy leader, then send events, then let the turn end. Queued reports run
 * in the background after that, which is why the tests poll for them instead of awaiting them.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import type { GenerateReply } from "../contracts/model-call";
import { renderBgCompletedEventMessage } from "./event-messages";

let test: AgentRuntimeInTest;
beforeEach(() => {
  test = startAgentRuntime();
});
afterEach(() => test.close());

/** A background task of the leader has ended. */
function taskEnds(taskId: string, sessionId = test.leader.id) {
  // The line break and indent in the digest are deliberate: the expected report has `查清 bg_1` on
  // one line, so the whitespace must be collapsed.
  const bgInfo = { taskId, role: "researcher", childSessionId: "c", digest: `查清\n  ${taskId}` };
  const userContent = renderBgCompletedEventMessage(bgInfo);
  const kind = "bg_completed_event";
  return test.runtime.notifyLeaderEvent(sessionId, { kind, userContent, dedupeKey: taskId, bgInfo });
}

const reports = () => test.leader.messages.filter(({ kind }) => kind?.endsWith("_event")).map(({ content }) => content);
/**
 * The digit in the pattern passes over `bg_task_result` in the instructions. A merged report names
 * several tasks but counts here by the first, so one for bg_1 to bg_4 reads as `bg_1`.
 */
const reportedTasks = () => reports().map((report) => /bg_\d/.exec(report)?.[0]);
const untilReported = (...tasks: string[]) =>
  vi.waitFor(() => expect(reportedTasks()).toEqual(tasks), { timeout: 10_000 });

/** The leader works for the author until the returned function is called. */
function keepLeaderBusy() {
  // A promise runs its executor at once, so `answer` is set before the returned function can be
  // called.
  let answer: (reply: GenerateReply) => void;
  const reply = new Promise<GenerateReply>((resolve) => {
    answer = resolve;
  });
  // Holds back one model reply only, and must be in place before the message is sent. Later calls
  // get what the mock is otherwise set to.
  test.generate.mockReturnValueOnce(reply);
  const { signal: abortSignal } = new AbortController();
  const turn = test.runtime.sendMessage({ sessionId: test.leader.id, content: "写第三章", abortSignal });
  return async () => {
    answer(says("写好了"));
    await turn;
  };
}

it("has an idle leader report at once, in the open conversation", async () => {
  // With an idle leader the call waits for the whole turn, so the report, the answer and the final
  // event can be checked without polling.
  expect(await taskEnds("bg_1")).toBe(true);
  expect(reports()).toEqual([
    `[后台任务完成事件 · 系统回注] 你此前派发的后台子代理已完成。本条是系统事件，不是作者发言。
请先用 bg_task_result(taskId="bg_1") 领取完整结果，然后用自己的话向作者简要汇报，最后 present_result 收尾。不要机械复述下面的数据，也不要重新派发同一任务。

完成事实：
- 子代理：researcher（taskId: bg_1）
- 派发摘要：查清 bg_1`,
  ]);
  expect(test.leader.messages.at(-1)?.content).toBe("好的");
  expect(test.events.at(-1)).toEqual({ sessionId: test.leader.id, type: "done", data: { status: "completed" } });

  // A task id is taken once, and an unknown session is turned away. Neither adds a message.
  expect(await taskEnds("bg_1")).toBe(false);
  expect(await taskEnds("bg_2", "gone")).toBe(false);
  expect(reports()).toHaveLength(1);
});

it("lets reports wait for a busy leader and merges the oldest when many have come", async () => {
  const finish = keepLeaderBusy();
  // True means queued here, not yet told. The sixth task meets a full queue of five: bg_1 to bg_4
  // become one entry, bg_5 stays, bg_6 is added, which leaves three reports.
  for (const task of [1, 2, 3, 4, 5, 6]) expect(await taskEnds(`bg_${task}`)).toBe(true);
  expect(reports()).toEqual([]);

  await finish();
  await untilReported("bg_1", "bg_5", "bg_6");
  const [merged] = reports();
  expect(merged).toContain('（本批 taskId："bg_1"、"bg_2"、"bg_3"、"bg_4"）');
  expect(merged).toContain("完成事实（共 4 条合并）：\n- 子代理：researcher（taskId: bg_1）：查清 bg_1\n");
});

it("keeps what it could not report for the next time, and does not try without end", async () => {
  const finish = keepLeaderBusy();
  await taskEnds("bg_1");
  await taskEnds("bg_2");
  const unreachable = () => Promise.reject(new Error("no model"));
  // The queue is [1, 2]. Task 1 fails and goes last, task 2 succeeds and resets the failure count,
  // then task 1 fails again. One failure with one entry left ends the round, so the order is 1, 2,
  // 1.
  test.generate.mockImplementationOnce(unreachable);
  test.generate.mockImplementationOnce(async () => says("汇报二"));
  test.generate.mockImplementation(unreachable);
  await finish();
  await untilReported("bg_1", "bg_2", "bg_1");
  // The event message can be seen before its turn has ended. The error status shows that the last
  // attempt is over, so the model can be changed without helping that attempt.
  await vi.waitFor(() => expect(test.leader.status).toBe("error"));

  test.generate.mockImplementation(async () => says("汇报一"));
  // A further turn of the author starts and ends, and its end brings the flush that tells of the
  // task still queued.
  await keepLeaderBusy()();
  await untilReported("bg_1", "bg_2", "bg_1", "bg_1");
});

it("tells of a finished chapter run once, and never later", async () => {
  const { runtime, leader } = test;
  const chapter = { runId: "r1", chapterTitle: "夜渡", wordCount: 3200, chapterPersisted: true };
  const finish = keepLeaderBusy();
  // A dropped chapter event does not record its run id, so the same `r1` can still be told once
  // the leader is idle. After that the id is known and the third call is refused.
  expect(await runtime.notifyLeaderChainCompleted(leader.id, chapter)).toBe(false);
  await finish();
  expect(reports()).toEqual([]);

  const more = {
    acceptPendingReview: true,
    storySyncPatchCount: 2,
    storySyncLandedFields: ["outline", "settings"],
    errors: ["摘要缺失", "弧未更新"],
  };
  expect(await runtime.notifyLeaderChainCompleted(leader.id, { ...chapter, ...more })).toBe(true);
  expect(await runtime.notifyLeaderChainCompleted(leader.id, chapter)).toBe(false);
  expect(reports()).toHaveLength(1);
  expect(reports()[0]?.split("完成事实：\n")[1]).toBe(
    [
      "- 章节标题：夜渡",
      "- 字数：3200",
      "- 落盘状态：正文已落盘 chapters/",
      "- story-sync 反哺：2 条设定补丁已自动落盘（outline、settings）",
      "- 需注意：摘要缺失；弧未更新",
    ].join("\n"),
  );
});
