/*
 * Checks the helpers around a revision: measuring how far a text changed, reading the judging
 * model's replies, and finding story times outside a chapter's scenes. Replies are tried with
 * broken, surplus and missing parts, to fix which defects cost one detail and which cost the whole
 * reply.
 */
import { expect, test } from "vitest";
import { sceneGraphSchema } from "../../scene-graph/scene-records";
import { computeRevisionGuardL1, ngramJaccard } from "./revision-amplitude";
import { parseRevisionGuard } from "./revision-guard";
import { formatImpactTypeVocab, parseRippleImpacts, rippleImpactReportSchema } from "./ripple-impacts";
import { detectStoryTimeDrift } from "./story-time-drift";

// Both limits are exclusive: growing from 4 to 8 characters gives exactly 2 and is not flagged.
// The similarity there is 2 shared runs out of 2 + 6 - 2, or 0.333. With 9 characters it is 2 out
// of 7, or 0.286, and both reasons apply.
test.each([
  ["甲乙丙丁", undefined, false, "空文本（before=4字, after=0字），L1 不 flag → L2 纯语义判"],
  ["甲乙丙丁", "甲乙丙丁", false, "lengthRatio=1.000, ngramSim=1.000（幅度正常，不 flag）"],
  ["aaaa", "aaaaaaaa", false, "lengthRatio=2.000, ngramSim=0.333（幅度正常，不 flag）"],
  ["甲", "乙", true, "幅度 hint：ngramSim=0.000（<0.3 = 改动幅度大）（聚焦 L2，非越界判定）"],
  [
    "甲乙丙丁戊己庚辛",
    "甲乙丙",
    true,
    "幅度 hint：lengthRatio=0.375（缩至 38%）；ngramSim=0.167（<0.3 = 改动幅度大）（聚焦 L2，非越界判定）",
  ],
  [
    "aaaa",
    "aaaaaaaaa",
    true,
    "幅度 hint：lengthRatio=2.250（膨胀至 225%）；ngramSim=0.286（<0.3 = 改动幅度大）（聚焦 L2，非越界判定）",
  ],
])("the rewrite of %j as %j is measured", (beforeText, afterText, flagged, note) => {
  expect(computeRevisionGuardL1({ beforeText, afterText }).rangeCheck).toMatchObject({ flagged, note });
});

// "abcabc" has four runs, "abc" twice among them, but "abc" has just one to share, which gives 1 /
// (4 + 1 - 1). "ab" is a single short run, which differs from "abc".
test("runs of characters are compared with their repeats", () => {
  expect(ngramJaccard("abc", "abcd")).toBe(0.5);
  expect(ngramJaccard("abcabc", "abc")).toBe(0.25);
  expect(ngramJaccard("ab", "abc")).toBe(0);
});

const finding = {
  pattern: "viewpoint-loss",
  violatedScope: "视角",
  authority: "hard",
  evidence: { before: "他想", after: "众人想", explanation: "换了视角" },
};

// In the last reply the empty pattern and the null are dropped, while the unknown `score` is
// stripped from a finding that is kept.
test.each([
  [
    "the second block, where the first is broken",
    '```json\n{"verdict":\n```\n```\n{"verdict":"clean"}\n```',
    "clean",
    0,
  ],
  [
    "an object between remarks",
    `结论：${JSON.stringify({ verdict: "soft-violation", findings: "无" })}。`,
    "soft-violation",
    0,
  ],
  [
    "the valid findings only",
    JSON.stringify({
      verdict: "hard-violation",
      findings: [{ ...finding, pattern: "" }, { ...finding, score: 1 }, null],
    }),
    "hard-violation",
    1,
  ],
])("the guard's reply gives %s", (_, reply, verdict, findings) => {
  expect(parseRevisionGuard(reply)).toEqual({ verdict, findings: Array(findings).fill(finding), summary: "" });
});

// The verdict is the one part that cannot be replaced by a default, and its case must match.
test.each(["", "通过", '{"verdict":"Clean"}', '[{"verdict":"clean"},{"verdict":"clean"}]', '{"findings":[]}'])(
  "the guard's reply %j gives no verdict",
  (reply) => {
    expect(parseRevisionGuard(reply)).toBeUndefined();
  },
);

// A chapter is not a permitted kind of target. The first finding loses that target and keeps its
// scene; the second has nothing left and is dropped as a whole.
test("a diagnosis keeps the findings that name what they concern", () => {
  const impact = {
    code: " conflict ",
    severity: "error",
    impactType: "conflict",
    message: " 他已经死了 ",
    targets: [
      { kind: "chapter", id: "c1" },
      { kind: "scene", id: " s1 " },
    ],
    suggestion: " ",
    degraded: "no",
  };
  const reply = {
    summary: " 一处冲突 ",
    findings: [impact, { ...impact, targets: [{ kind: "chapter", id: "c1" }] }, { ...impact, severity: "fatal" }, "坏"],
    degraded: 1,
    degradationNote: 3,
  };
  const report = parseRippleImpacts(`\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``);
  // The strict comparison also fails on keys set to undefined, so the blank suggestion and the
  // unusable `degraded` and note must be absent altogether.
  expect(report).toStrictEqual({
    findings: [
      {
        code: "conflict",
        severity: "error",
        impactType: "conflict",
        message: "他已经死了",
        targets: [{ kind: "scene", id: "s1" }],
      },
    ],
    summary: "一处冲突",
    degraded: false,
  });
  expect(rippleImpactReportSchema.parse(report)).toEqual(report);
  expect(parseRippleImpacts('{"summary":"无影响"}')).toEqual({ findings: [], summary: "无影响", degraded: false });
  // A blank summary rejects the report, however good its findings are.
  expect(parseRippleImpacts(JSON.stringify({ ...reply, summary: " " }))).toBeUndefined();
});

test("the impact types fill one line each", () => {
  const lines = formatImpactTypeVocab().split("\n");
  expect(lines).toHaveLength(6);
  expect(lines[0]).toBe("- conflict：冲突：改动与既有正文/状态直接矛盾（如角色已死但后文活着）");
});

// The window of e1 runs from 10 to 20: s1 belongs to it, and s2 belongs to e0 but is presented in
// e1. s3 lies in another chapter and must not stretch the window to 99.
test("a chapter that tells of a time outside its scenes drifts", () => {
  const at = (id: string, storyTime: number, place: object) => ({
    id,
    storyTime,
    presentationOrder: { chapter: 1, pos: 0 },
    ...place,
  });
  const graph = sceneGraphSchema.parse({
    nodes: [
      at("s1", 20, { episodeId: "e1" }),
      at("s2", 10, { episodeId: "e0", presentationSpans: [{ episodeId: "e1", pos: 0 }] }),
      at("s3", 99, { episodeId: "e2" }),
    ],
  });
  // 10 and 20 lie on the edges and do not drift.
  const slices = [9, 10, 20, 21].map((storyTime) => ({ sliceId: `e1:${storyTime}`, storyTime }));
  const window = { windowMin: 10, windowMax: 20 };
  expect(detectStoryTimeDrift(graph, "e1", slices)).toEqual([
    { sliceId: "e1:9", storyTime: 9, direction: "before", ...window },
    { sliceId: "e1:21", storyTime: 21, direction: "after", ...window },
  ]);
  // A tolerance of 1 takes in 9 and 21. Without scenes or a graph there is no window, so nothing
  // can drift.
  expect(detectStoryTimeDrift(graph, "e1", slices, 1)).toEqual([]);
  expect(detectStoryTimeDrift(graph, "e7", slices)).toEqual([]);
  expect(detectStoryTimeDrift(undefined, "e1", slices)).toEqual([]);
});
