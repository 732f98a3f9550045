/*
 * Uses the settings segments as a dial: with the brief held fixed, their token count decides
 * whether it stays whole, gets its scene states trimmed or loses segments. Most expected totals
 * come from the same estimator that the report uses, so the cases pin down thresholds, order and
 * bookkeeping rather than token costs.
 */
import { expect, test } from "vitest";
import { estimateTextTokens } from "../text/token-estimate";
import { estimateBriefSegments } from "./brief-segments";
import type { ChapterBrief } from "./chapter-brief";
import { buildCompileReport, judgeCompileTier } from "./compile-report";
import { compileReportSchema } from "./compile-report-record";
import { readSettingsCompileSegments } from "./context-segments";

const subjects = (count: number) => Array.from({ length: count }, (_, at) => ({ subjectId: `character:${at}` }));
/**
 * Nine subjects exceed the cap of six, six just meet it, and the third scene has no state. The
 * empty characterProgressions still forms a segment, since only undefined is skipped.
 */
const brief: ChapterBrief = {
  goal: "复仇",
  plotPoints: [
    { sceneId: "s1", stateAtT: { at: 3, subjects: subjects(9) } },
    { sceneId: "s2", stateAtT: { at: 4, subjects: subjects(6) } },
    { sceneId: "s3" },
  ],
  openDecisions: [{ id: "d1", summary: "他是谁", risk: "提前泄底" }],
  characterProgressions: [],
};
const settings = (tokens: number) => [{ name: "settings:设定目录", token_estimate: tokens }];
const briefTokens = estimateBriefSegments(brief).reduce((total, segment) => total + segment.token_estimate, 0);
const tokensOf = (name: string) =>
  estimateBriefSegments(brief).find((segment) => segment.name === name)?.token_estimate;

test("estimates grow with the length of the text", () => {
  // The values fit UTF-16 length divided by 3.5, rounded up: 7 gives 2, 8 gives 3, and two emoji,
  // being four units, give 2.
  expect(["", "一", "一二三四五六七", "一二三四五六七八", "😀😀"].map(estimateTextTokens)).toEqual([0, 1, 2, 3, 2]);
  expect(estimateTextTokens(undefined)).toBe(0);
});

test("a tier begins at its threshold", () => {
  expect([63_999, 64_000, 95_999, 96_000].map((total) => judgeCompileTier(total))).toEqual(["L0", "L1", "L1", "L2"]);
});

test("the scenes' states are counted apart from the scenes, after everything else", () => {
  expect(estimateBriefSegments(brief).map((segment) => segment.name)).toEqual([
    "goal",
    "open_decisions",
    "character_progressions",
    "plot_points",
    "plot_points_state",
  ]);
  // An empty plotPoints is truthy and costs its two brackets, while recompileHints belongs to no
  // segment.
  expect(estimateBriefSegments({ plotPoints: [], recompileHints: [] })).toEqual([
    { name: "plot_points", token_estimate: 1 },
  ]);
  // JSON.stringify writes an undefined array item as null, so the third scene keeps its place.
  const states = JSON.stringify([brief.plotPoints?.[0]?.stateAtT, brief.plotPoints?.[1]?.stateAtT, null]);
  expect(tokensOf("plot_points_state")).toBe(estimateTextTokens(states));
});

test("a brief that fits stays as it is", () => {
  const { report, tier, ...compiled } = buildCompileReport(brief, settings(5));
  expect(compiled.brief).toBe(brief);
  expect(report).toEqual({
    segments: [...settings(5), ...estimateBriefSegments(brief)],
    total: 5 + briefTokens,
    overloaded: false,
  });
  expect(tier).toBe("L0");
  expect(buildCompileReport({}, []).report).toEqual({
    segments: [{ name: "brief", token_estimate: 0 }],
    total: 0,
    overloaded: false,
  });
});

test("a large brief keeps the first subjects of each state", () => {
  const { brief: compiled, tier, report } = buildCompileReport(brief, settings(64_000));
  expect(tier).toBe("L1");
  expect(compiled.plotPoints).toEqual([
    { sceneId: "s1", stateAtT: { at: 3, subjects: subjects(6) } },
    ...(brief.plotPoints ?? []).slice(1),
  ]);
  expect(report.degraded).toEqual([
    { segment: "plot_points_state", action: "L1 压缩：各场状态快照主体数收窄至 6（机械缩档）" },
  ]);
  expect(report.total).toBeLessThan(64_000 + briefTokens);

  // The settings alone reach the L1 threshold again, but no state now exceeds six subjects, so the
  // same object comes back and no degradation is reported.
  const again = buildCompileReport(compiled, settings(64_000));
  expect(again.brief).toBe(compiled);
  expect(again.report).not.toHaveProperty("degraded");
});

test("a very large brief gives up segments only until it fits", () => {
  // The total is exactly 96,000, which already counts as L2. Removing the states brings it below
  // that target, so the loop stops before it reaches the character progressions.
  const { brief: compiled, report } = buildCompileReport(brief, settings(96_000 - briefTokens));
  expect(compiled.plotPoints).toEqual([{ sceneId: "s1" }, { sceneId: "s2" }, { sceneId: "s3" }]);
  expect(compiled.openDecisions).toBe(brief.openDecisions);
  expect(report.degraded).toEqual([
    {
      segment: "plot_points_state",
      action: "L2 移出热层（plot_points_state），替换为可查指针——想查用 query_story",
    },
  ]);
  expect(report.total).toBe(96_000 - (tokensOf("plot_points_state") ?? 0));
  expect(report.overloaded).toBe(false);
});

test("what remains of a hopeless brief is what the chapter is for", () => {
  // The settings alone exceed the target, so everything movable goes. Segments that the brief
  // lacks are skipped without an entry, and the remaining goal lifts the total just over the hard
  // limit.
  const { brief: compiled, report } = buildCompileReport(brief, settings(128_000));
  expect(compiled).toEqual({ goal: "复仇" });
  expect(report.degraded?.map(({ segment }) => segment)).toEqual([
    "plot_points_state",
    "character_progressions",
    "open_decisions",
    "plot_points",
  ]);
  expect(report.overloaded).toBe(true);
  expect(compileReportSchema.parse(report)).toEqual(report);
});

test("damaged segments of the settings are passed over", () => {
  // Only the 4 is a whole, non-negative number; its extra key is stripped.
  const stored = [2.5, -1, "3", 4].map((token_estimate) => ({ name: "settings:设定目录", token_estimate, extra: 1 }));
  expect(readSettingsCompileSegments([...stored, null, { name: "", token_estimate: 1 }])).toEqual(settings(4));
  expect(readSettingsCompileSegments({ name: "settings", token_estimate: 4 })).toEqual([]);
});
