/*
 * Runs whole chapter calls on a test desk and checks what an escalation says, which nodes run and
 * whether a candidate is offered. The agents' answers are scripted by node name in desk.answers,
 * while the adjudicator's opinion comes from the mocked desk.generate. Every test gets a fresh
 * desk, but inside a test the leader's settings, the snapshot and nodesRun carry over from one
 * call to the next, so the order of the steps matters.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { says } from "../../../../tests/support/agent-runtime";
import { BRIEF, type ChapterDesk, openChapterDesk } from "../../../../tests/support/chapter-desk";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";

useShippedPrompts();

let desk: ChapterDesk;

beforeEach(() => {
  desk = openChapterDesk();
});
afterEach(() => desk.close());

const ESCALATED = { decision: "escalate_user", reason: "拿不准" };
const REVISE = { decision: "auto_revise", reason: "再改" };

/**
 * One dimension with one finding. The severity picks the branch: "block" rules out automatic
 * acceptance, "warn" leaves it possible.
 */
function review(severity: "warn" | "block", more: object = {}) {
  const finding = { severity, quote: "灯灭了", location: "末场", explanation: "太早", ...more };
  return { verdict: "存疑", dimensions: [{ name: "节奏", findings: [finding] }] };
}

function advise(recommendation: "accept" | "revise"): void {
  const options = [
    { label: "留", reason: "有力" },
    { label: "改", reason: "稳妥" },
  ];
  const reply = { analysis: "灯灭得早，但有意为之", recommendation, recommendationReason: "不伤情节", options };
  // The reply stands until advise is called again, so the plan and the text get the same opinion.
  desk.generate.mockResolvedValue(says(JSON.stringify(reply)));
}

interface Settings {
  handsOff?: true;
  trustAdjudication?: true;
  hardEscalatePolicy?: "auto";
}

function allow({ handsOff, ...settings }: Settings): void {
  // Settings are merged into the leader, so those from an earlier call stay. Without handsOff the
  // last argument is undefined, which Object.assign ignores.
  Object.assign(desk.leader, settings, handsOff && { participationGear: "hands_off" });
}

/** The review is never content with the text. */
function exhaustLaps(): void {
  // Four drafts and four demands for revision use up the laps; the numbered texts show which draft
  // survives.
  desk.answers["draft-writer-agent"] = [1, 2, 3, 4].map((lap) => ({ text: `第 ${lap} 稿`, title: "夜渡" }));
  desk.answers["route-agent"] = [REVISE, REVISE, REVISE, REVISE];
}

const write = () => desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });

it("asks for a second opinion and leaves the decision to the author", async () => {
  advise("accept");
  desk.answers["multi-review-agent"] = [review("warn")];
  desk.answers["route-agent"] = [ESCALATED];
  const { output, metadata } = await write();
  // The order is part of the contract: the findings first, then the opinion with its options, and
  // the hint on how to resume last.
  expect(output.split("\n").slice(3)).toEqual([
    "route: escalate_user — 拿不准",
    "",
    "灰区 findings（Reader-Audit 抓出，带正文原句）：",
    '  · [warn] "灯灭了"（末场）—— 太早',
    "",
    "【灰区裁决器初审】",
    "分析：灯灭得早，但有意为之",
    "倾向：接受为真相 —— 不伤情节",
    "选项（供你裁决）：",
    "  · 留：有力",
    "  · 改：稳妥",
    "",
    expect.stringMatching(/^本章链段已暂停待裁决（快照已保存）：/),
  ]);
  expect(metadata).toMatchObject({ findings: { source: "reader-audit", route: "escalate_user", items: [{}] } });
  // No type means no field patch, so the page is offered no candidate while the author is being
  // asked.
  expect(metadata).not.toHaveProperty("type");

  // To call again is to accept, also for a judge who now thinks otherwise.
  allow({ handsOff: true, trustAdjudication: true });
  advise("revise");
  // Emptied so that the next check sees the second call alone. The merge node by itself shows that
  // the run resumed after the review instead of drafting again.
  desk.nodesRun.length = 0;
  const accepted = await desk.write({ episodeId: "ep-1" });
  expect(desk.nodesRun).toEqual(["world-merge-node"]);
  expect(accepted.metadata).toMatchObject({ field: "chapter_candidate", data: { chapterId: "ch-1" } });
});

it("follows the opinion where the author trusts it", async () => {
  allow({ handsOff: true, trustAdjudication: true });
  advise("accept");
  desk.answers["route-agent"] = [ESCALATED];
  const accepted = await write();
  expect(accepted.output).toContain("【全自动采信】灰区裁决器初审建议「接受为真相」");
  expect(accepted.output).not.toContain("灰区上发");
  expect(accepted.metadata).toMatchObject({ field: "chapter_candidate" });
  expect(accepted.metadata).not.toHaveProperty("findings");

  advise("revise");
  desk.answers["route-agent"] = [ESCALATED, ESCALATED];
  desk.nodesRun.length = 0;
  const revised = await write();
  // One draft from the first pass and one from the revision. The second escalation must not start
  // a third.
  expect(desk.nodesRun.filter((id) => id === "draft-writer-agent")).toHaveLength(2);
  expect(revised.output).toContain("重跑结果 route=escalate_user。");
  expect(revised.output).toContain("【放手采信】改稿重跑后仍 escalate——未再次自动采信（防死循环），请你裁决。");
  expect(revised.metadata).not.toHaveProperty("type");
});

it("never lets a grave fault pass by itself", async () => {
  allow({ handsOff: true, trustAdjudication: true, hardEscalatePolicy: "auto" });
  advise("accept");
  // A blocking review for each of the four laps. Even with trust and the "auto" policy the run has
  // to stop in an escalation pause, before the world is merged.
  desk.answers["multi-review-agent"] = [1, 2, 3, 4].map(() => review("block"));
  exhaustLaps();
  const { output, metadata } = await write();
  expect(output).toContain("【灰区裁决器初审（参考——BLOCK 硬违规不豁免自动采信）】");
  expect(output).toContain("【硬违规不豁免】");
  expect(metadata).toMatchObject({ summary: { status: "paused", escalatePause: true } });
  expect(desk.nodesRun).not.toContain("world-merge-node");
});

it("ends a chapter that does not converge as the author has chosen", async () => {
  allow({ handsOff: true, trustAdjudication: true });
  advise("accept");
  exhaustLaps();
  const asked = await write();
  // Trust alone does not carry a run past its last lap: without the "auto" policy the closing line
  // asks the author.
  expect(asked.output.split("\n").at(-1)).toBe(
    "【强难停点】收敛失败信号到达（自审环迭代上限耗尽）——按强难停点设置（缺省）未自动采信，请你裁决。",
  );

  allow({ hardEscalatePolicy: "auto" });
  // The first run left a paused snapshot, and calling again would count as accepting it. It has to
  // go for the laps to run anew.
  desk.runtime.clearChainSnapshot(desk.leader.id);
  exhaustLaps();
  const accepted = await write();
  expect(accepted.output).toContain("【环未收敛·保守采信】自审环达迭代上限（去味门禁已过）");
  // The last of the four drafts is the one that is taken.
  expect(accepted.metadata).toMatchObject({ field: "chapter_candidate", data: { candidate: { content: "第 4 稿" } } });
});

it("has the plan of a chapter decided like its text", async () => {
  const finding = { dimension: "可写性", grounding: "", note: "动机不足" };
  const escalate = (severity: string) => [{ verdict: "escalate", summary: "", findings: [{ ...finding, severity }] }];
  allow({ handsOff: true, trustAdjudication: true });
  advise("accept");
  desk.answers["brief-reviewer-node"] = escalate("soft");
  // The soft finding lets the trusted opinion through, and the same call goes on to a finished
  // candidate.
  const accepted = await write();
  expect(accepted.output).toContain("【全自动采信】规划灰区裁决器初审建议「接受当前任务卡」");
  expect(accepted.metadata).toMatchObject({ field: "chapter_candidate" });

  desk.nodesRun.length = 0;
  desk.answers["brief-reviewer-node"] = escalate("hard");
  const { output, metadata } = await write();
  // The opinion still says accept, but the hard finding stops the run at the review of the plan,
  // before any draft.
  expect(desk.nodesRun).toEqual(["brief-compiler-node", "brief-reviewer-node"]);
  // The line break right after the note shows that an empty grounding leaves no empty brackets.
  expect(output).toContain("  · [hard] 可写性 — 动机不足\n");
  expect(output).toContain("【硬维度不豁免】");
  const items = [{ severity: "block", quote: "动机不足", location: "可写性", explanation: "动机不足" }];
  expect(metadata?.findings).toEqual({ source: "plan-review", route: "escalate", items });
});
