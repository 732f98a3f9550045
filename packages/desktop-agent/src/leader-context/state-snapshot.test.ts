/*
 * Feeds partial session states to the snapshot builder and looks for fragments of the text that
 * comes back. The stations of a project are not written by hand: `stage` has the real
 * computePipelineStage derive them, so a change of its facts shows up here too. The cases turn
 * mostly on one difference, between a check that found nothing, one that could not run and one
 * that has findings.
 */
import { computePipelineStage, type PipelineStageInput } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import type { ArcCoverage, SessionState } from "./session-state";
import { buildSessionStateSnapshot } from "./state-snapshot";

/**
 * A field that a test leaves out is undefined, which for the checks means "could not run", not
 * "found nothing". The empty session is only a default, since a state with its own session
 * replaces it.
 */
const snapshot = (state: Partial<SessionState>) => buildSessionStateSnapshot({ session: {}, ...state });

/**
 * The preferences go in twice: into the facts, and spread last beside them, so that their own
 * parse flag wins over the default.
 */
function stage(project: PipelineStageInput, preferences: SessionState["pipelineStage"] = undefined) {
  const facts = computePipelineStage({ ...project, creativePreferences: preferences?.preferences });
  return { pipelineStage: { facts, preferencesParseFailed: false, ...preferences } };
}

test("an empty project gets the first question and nothing to choose", () => {
  const journey = snapshot(stage({}));
  expect(journey).toContain("创作旅程现状（纯代码盘点）：项目刚开始");
  expect(journey).not.toContain("作者工作方式");
  // Nothing is damaged where nothing is planned.
  expect(journey).not.toMatch(/设定覆盖|结构校验/);
});

test("an author who brings a written book along is not asked for an idea", () => {
  // The stage is as empty as in the test before, so the manuscript alone has to change the
  // opening.
  const journey = snapshot({
    ...stage({}),
    manuscript: { chapterCount: 12, last: "第12章", skipped: [], duePromises: [] },
  });
  expect(journey).toContain("作者带来了写好的正文");
  expect(journey).not.toContain("项目刚开始");
});

test.each<[string, PipelineStageInput, string]>([
  ["with an idea alone", { rawRequirement: "雾里的灯" }, "灵感已记。还没有的站：角色卡、世界、大纲与场结构、集纲。"],
  [
    "with phases but no scenes",
    { rawRequirement: "雾里的灯", worldSetting: { premise: "常年起雾" }, outlinePhases: [{}] },
    "灵感已记 · 世界设定 · 大纲 1 卷。还没有的站：角色卡、场结构、集纲。",
  ],
  [
    "ready to be written",
    {
      rawRequirement: "雾里的灯",
      assetCards: [{ type: "character" }, { type: "location" }],
      outlinePhases: [{}],
      sceneNodes: [{}, {}],
      episodeOutlines: [{}],
      settingsPresent: true,
    },
    "灵感已记 · 角色 1 · 世界条目 1 · 大纲 1 卷 · 场结构 2 · 集纲 1 集。看起来可以开写——写时仍会做逐章检查。",
  ],
])("tells the stations of a project %s", (_name, project, line) => {
  // The newline pins the end of the line, so a station too many behind the expected ones fails as
  // well. In the last row one character and one location count apart, as 角色 1 and 世界条目 1.
  expect(snapshot(stage(project))).toContain(`创作旅程现状（每轮现查项目档案，纯代码计数）：${line}\n`);
});

test.each([
  [{ outline_depth: "skeleton", character_depth: "full" }, "（作者自己选的）：大纲骨架 · 人物全填。"],
  [{ note: "晚上写" }, "：已问过"],
  [undefined, "：还没问过"],
] as const)("tells how the author likes to work: %o", (preferences, line) => {
  // The idea is needed because an empty project gets no line about the way of working at all.
  const asked = stage({ rawRequirement: "雾" }, { preferences, preferencesParseFailed: false } as never);
  expect(snapshot(asked)).toContain(`作者工作方式${line}`);
});

test("a check that could not run is never taken for a clean one", () => {
  // Empty lists say that a check ran and found nothing. The card count is 1 because a count of 0
  // brings a reminder of its own.
  const clean = snapshot({
    ...stage({ rawRequirement: "雾" }),
    settingCoverage: [],
    characterCardCount: 1,
    openDecisions: [],
    structureIssues: [],
    staleFields: [],
    authorProfile: { content: "" },
  });
  expect(clean).not.toMatch(/设定覆盖.*不可用|未决创作决策|结构校验暂不可用|stale 状态暂不可用|作者档案/);
  expect(clean).not.toContain("涟漪执行路由");

  // Here the lists are missing altogether, and null stands for a profile that could not be read.
  const unchecked = snapshot({ authorProfile: null });
  for (const check of ["设定覆盖", "弧覆盖", "未决创作决策", "结构健康度", "涟漪影响", "作者档案"]) {
    // With the m flag ^ matches at every line start, and the dot stops at a line's end. The name
    // of the check and its failure must therefore share one line.
    expect(unchecked).toMatch(new RegExp(`^${check}.*(不可用|不可读)`, "m"));
  }
  // An unknown number of cards must not be told as none.
  expect(unchecked).not.toContain("角色卡现状");
});

test("lists findings and says how many there are beyond them", () => {
  // Totals above the listed number show up as "1 of 9" and "1 of 4", while the two decisions of
  // two get no count. The decision without an episode is told as 全局, and the line break and spaces
  // inside the digest shrink to one space.
  const text = snapshot({
    settingCoverage: [{ severity: "warning", message: "缺一张卡" }],
    settingCoverageTotal: 9,
    characterCardCount: 0,
    openDecisions: [
      { id: "d2", summary: "谁是内应", risk: "高", relatedEpisodeId: "ep-3" },
      { id: "d1", summary: "结局", risk: "中" },
    ],
    openDecisionsTotal: 2,
    structureIssues: [
      {
        severity: "error",
        message: "因果成环",
        targets: [
          { kind: "node", id: "a" },
          { kind: "node", id: "b" },
        ],
        suggestion: "拆开",
      },
      { severity: "info", message: "还有 3 个未连接场景", targets: [] },
    ],
    staleFields: ["asset_cards", "scene_graph"],
    bgPendingResults: {
      top: [{ taskId: "bg_1", role: "researcher", childSessionId: "c", digest: " 查一查\n  漕运 ", completedAt: 1 }],
      total: 4,
    },
  });
  for (const expected of [
    "当前有以下设定覆盖缺口（此处列前 1 条 / 共 9 条；修了还会浮现剩余的，非新回归）。",
    "  · [warning] 缺一张卡\n",
    "角色卡现状（纯代码盘点）：项目还没有任何角色卡。",
    "当前有以下未拍板的创作决策——",
    "  · [d2] 谁是内应（风险：高；关联：ep-3）\n  · [d1] 结局（风险：中；全局）\n",
    "  · [error] 因果成环（涉及：a, b）（建议：拆开）\n  · [info] 还有 3 个未连接场景\n",
    "当前有 2 个创作字段标记为 stale（待诊断改动影响）：asset_cards, scene_graph。",
    "涟漪执行路由",
    "Autonomy 映射：半自动模式：",
    "（此处列最早 1 条 / 共 4 条；其余用 bg_tasks_status 查）。",
    "  · researcher（taskId: bg_1）：查一查 漕运\n",
  ]) {
    expect(text).toContain(expected);
  }
});

const noArcs: ArcCoverage = {
  totalCurves: 0,
  characterIds: [],
  gapTop: [],
  gapTotal: 0,
  hasCharacterCards: false,
  skippedCurveCount: 0,
};
/**
 * Six names are one more than the line spells out, so the sixth only appears in the count 等 6 位.
 */
const people = ["甲", "乙", "丙", "丁", "戊", "己"];
test.each<[Partial<ArcCoverage>, string[]]>([
  [{}, ["已检查过，0 条成长弧"]],
  [{ hasCharacterCards: true }, ["当前有以下缺口。", "  · 项目已有角色卡，但成长弧一条都还没有——"]],
  [{ totalCurves: 6, characterIds: people }, ["共 6 条成长弧（角色：甲、乙、丙、丁、戊 等 6 位）"]],
  [
    { totalCurves: 6, characterIds: people, gapTop: [{ message: "缺庚" }], gapTotal: 2 },
    ["（此处列前 1 条 / 共 2 条；补了还会浮现剩余的，非新回归）", "  · 缺庚\n"],
  ],
  [{ skippedCurveCount: 2, hasCharacterCards: true, gapTotal: 1 }, ["有 2 条坏形态数据被忽略", "一条成长弧都读不出来"]],
])("judges growth arcs only where they can be read: %o", (coverage, expected) => {
  const text = snapshot({ arcCoverage: { ...noArcs, ...coverage } });
  for (const part of expected) expect(text).toContain(part);
});

test("lists the first mention signals of several chapters together", () => {
  const signals = (episodeId: string, count: number) => ({
    episodeId,
    signals: Array.from({ length: count }, (_, at) => ({ kind: "plan_deviation", episodeId, entryId: `人物${at}` })),
  });
  // Four, three and three signals make ten, but only eight lines may appear. No chapter reaches
  // eight alone, so a limit for each chapter would let all ten through.
  const episodes = [signals("ep-1", 4), signals("ep-2", 3), signals("ep-3", 3)];
  const state: Partial<SessionState> = { mentionSignals: { kind: "info", info: { episodes, total: 10 } } };
  expect(snapshot(state)).toContain("（此处列前 8 条 / 共 10 条）");
  expect(snapshot(state).match(/^ {2}· \[ep-/gm)).toHaveLength(8);
  expect(snapshot({ mentionSignals: { kind: "silent" } })).not.toContain("出场账");
});

/**
 * One scene of three is done, which makes b the next.
 */
const activeBatch: NonNullable<SessionState["activeBatch"]> = {
  batchId: "batch-1",
  orderedSceneIds: ["a", "b", "c"],
  doneSceneIds: ["a"],
  gear: "steer",
};
test.each<[Partial<SessionState>, string[]]>([
  [{}, ["参与档位=steer", "1/3 场已完成，下一场=b。批量单位", "steer 档（掌舵）："]],
  [
    { activeBatch: { ...activeBatch, orderedSceneIds: ["a", "b"], suspendedSceneIds: ["a", "b"] } },
    ["1/2 场已完成（待推进场已尽，待收口或决断挂起章）。另有 1 场挂起"],
  ],
  [{ session: { participationGear: "hands_off" } }, ["参与档位=hands_off", "trustAdjudication=false"]],
  [
    { session: { participationGear: "balanced", balancedAskCategories: ["direction_turn", "protagonist_safety"] } },
    ["方向转弯 / 主角生死安危"],
  ],
])("tells how a running batch goes on: %o", (state, expected) => {
  // The row is spread last, so it can replace the batch. In the second row scene a is both done
  // and suspended and counts as done, which leaves one suspended scene. In the third the session's
  // gear wins over the batch's steer.
  const text = snapshot({ activeBatch, ...state });
  for (const part of expected) expect(text).toContain(part);
});
