/*
 * Builds run snapshots from one shared set of artifacts and checks which fields the summary holds
 * for each kind of outcome or pause, and then how the lint digest is worded. Most pause cases
 * compare only the fields added to those of a plain running run, so a field that should be absent
 * makes them fail as well. The shared artifacts include broken entries that have to be dropped.
 */
import { expect, it } from "vitest";
import type { CheckpointStage, RunSnapshot } from "../contracts/chapter-chain";
import { formatLintReportDigest } from "./lint-digest";
import { summarizeRunSnapshot } from "./run-summary";

const finding = { severity: "warn", quote: "灯灭了", location: "末场", explanation: "读者已经知道" };
const reviewWith = (...findings: object[]) => ({ verdict: "revise", dimensions: [{ name: "节奏", findings }] });
const suspended = { kind: "verify_exhausted", rounds: 3 };

/**
 * Nine equal findings are one more than a summary passes on. The second archive issue has no
 * problem text and must vanish.
 */
const artifacts = {
  "draft.initial": { title: "靠岸", text: "灯灭了。", wordCount: 4 },
  "review.latest": { ...reviewWith(...Array(9).fill(finding)), summary: "末场太长" },
  chapter_brief: { goal: "对信" },
  revision_guard: { verdict: "soft-violation" },
  research_brief: { suspended, verdict: { archive_issues: [{ card_ref: "贺四", problem: "过时" }, { card_ref: "" }] } },
};

function summarize(more: Partial<RunSnapshot>, pausedStage?: CheckpointStage) {
  const nodes = { currentNodeId: null, completedNodes: [], pendingNodes: [] };
  const run: RunSnapshot = { runId: "run", status: "paused", projectPath: "/novel", errors: [], ...nodes, artifacts };
  // Merged key by key, so a case adds to the shared artifacts and does not replace them all.
  const allArtifacts = { ...artifacts, ...more.artifacts };
  return summarizeRunSnapshot({ ...run, ...more, artifacts: allArtifacts }, { pausedStage });
}

/** What a summary says beyond what every run with these artifacts is told. */
function addedBy(more: Partial<RunSnapshot>, pausedStage?: CheckpointStage) {
  // Fields are left out by name, not by value. A change in one that every run has, such as errors,
  // does not show up here.
  const always = Object.keys(summarize({ status: "running" }));
  return Object.fromEntries(Object.entries(summarize(more, pausedStage)).filter(([name]) => !always.includes(name)));
}

it("tells of every run its text, its errors and what was noticed on the way", () => {
  expect(summarize({ status: "running" })).toEqual({
    status: "running",
    reviewVerdict: "revise",
    draftTitle: "靠岸",
    draftWordCount: 4,
    draftText: "灯灭了。",
    errors: [],
    arcEmergenceBeats: [],
    archiveIssues: [{ card_ref: "贺四", problem: "过时" }],
  });
});

it("gives the author at each pause what that decision needs", () => {
  const text = { draftContent: "灯灭了。", briefContent: { goal: "对信" }, researchSuspension: suspended };
  // The revision guard's verdict is among the artifacts in each of these cases but is told only at
  // its own stage.
  expect(addedBy({}, "draft")).toEqual({ pausedStage: "draft", ...text });
  expect(addedBy({}, "revision-guard")).toEqual({
    pausedStage: "revision-guard",
    ...text,
    revisionGuard: { verdict: "soft-violation" },
  });
  const route_decision = { decision: "accept_as_truth", reason: "可以发" };
  // The words "loop cap" in this line are what sets capExhausted.
  const errors = ['loop cap (3) reached at "route-agent"; forced escalate'];
  // The route's reason comes before the review's summary. Without a lint report the digest is an
  // empty string, and the field is still there.
  expect(addedBy({ artifacts: { route_decision }, revisionCount: 3, errors }, "final")).toEqual({
    pausedStage: "final",
    ...text,
    routeDecision: route_decision,
    reviewSummary: { verdict: "revise", reasons: ["可以发", "末场太长"], loopCount: 3, capExhausted: true },
    lintReport: "",
  });
});

it("says why a run could not decide by itself", () => {
  // The text entry is dropped, while the empty record is kept with blank texts and the severity
  // "soft".
  const plan_review = {
    verdict: "escalate",
    summary: "两头不靠",
    findings: [{ severity: "hard", note: "改" }, "?", {}],
  };
  const nothing = { dimension: "", severity: "soft", grounding: "", note: "" };
  const findings = [{ ...nothing, severity: "hard", note: "改" }, nothing];
  // The stage "brief" is passed in but does not come back, as an escalation pause leaves out the
  // checkpoint fields.
  expect(addedBy({ escalatePause: true, artifacts: { plan_review } }, "brief")).toEqual({
    escalatePause: true,
    planEscalate: { verdict: "escalate", loopLabel: "plan", summary: "两头不靠", findings },
  });

  const patch = { field: "asset_cards", action: "merge", data: {}, fieldVersion: 1, generatedBy: "story-sync-agent" };
  // The plan review is present again, yet the route's own escalation takes precedence and
  // planEscalate stays out. The second patch is incomplete and is dropped.
  const byRoute = {
    plan_review,
    route_decision: { decision: "escalate_user", deviation: true },
    "story.sync": { patches: [patch, { field: "asset_cards" }], summary: "新道具" },
  };
  // Eight of the nine findings are passed on. The proposal names no run, so it gets the id of the
  // snapshot.
  expect(addedBy({ escalatePause: true, artifacts: byRoute })).toEqual({
    escalatePause: true,
    routeDecision: { decision: "escalate_user", reason: "", deviation: true },
    escalateFindings: Array(8).fill(finding),
    storySync: { runId: "run", chapterId: "", summary: "新道具", patches: [patch] },
  });
});

it("tells a text that was accepted but not read back from one that could not be rewritten", () => {
  const route_decision = { decision: "accept_as_truth", reason: "" };
  const failed = { status: "error", artifacts: { route_decision }, completedNodes: ["route-agent"] } as const;
  // The list is copied because "as const" makes it readonly, which the snapshot type does not
  // accept.
  const isStale = (pendingNodes: string[], more: Partial<RunSnapshot> = {}) =>
    summarize({ ...failed, completedNodes: [...failed.completedNodes], pendingNodes, ...more }).derivationStale;
  // Stale means that the route is done and no longer pending. In the last case it is pending
  // again, so the decision belongs to the text before the redo.
  expect(isStale(["world-merge-node"])).toBe(true);
  expect(isStale(["world-merge-node"], { completedNodes: [] })).toBeUndefined();
  expect(isStale(["route-agent", "world-merge-node"])).toBeUndefined();
});

const issue = { level: "high", title: "套话", match: "不禁" };
const report = (issues: object[], counts: object) => ({ issues, summary: { total: issues.length, ...counts } });

it("counts a lint fault as open only while the scan hits it too", () => {
  const isOpen = (found: object, lint_report: unknown) =>
    summarize({ artifacts: { "review.latest": reviewWith({ ...finding, ...found }), lint_report } }).lintUnresolved;
  // The space inside the match does not keep it from meeting the quote "灯灭了".
  const hit = report([{ ...issue, match: "灯 灭了" }], {});
  expect(isOpen({ source: "lint" }, hit)).toBe(true);
  expect(isOpen({ source: "lint" }, report([issue], {}))).toBeUndefined();
  expect(isOpen({ source: "lint", severity: "info" }, hit)).toBeUndefined();
  // A finding that does not name lint as its source is not counted, even where the scan hits the
  // same words.
  expect(isOpen({}, hit)).toBeUndefined();
});

it("puts the lint report of the final text into a few lines", () => {
  // Eleven issues, with a low one first. The digest lists the high one and four of the medium
  // ones, counts these two levels as 10, and gives the low one only in the totals.
  const many = [
    { ...issue, level: "low" },
    { ...issue, detail: "3 次" },
    ...Array(9).fill({ ...issue, level: "medium" }),
  ];
  expect(formatLintReportDigest(report(many, { high: 1, medium: 9, low: 1 }))).toBe(
    [
      "去味终态：11 条命中（high 1 / medium 9 / low 1）。",
      '  · [high] 套话："不禁"（3 次）',
      ...Array(4).fill('  · [medium] 套话："不禁"'),
      "  · ……等 high/medium 共 10 条。",
    ].join("\n"),
  );
  expect(formatLintReportDigest(report([], {}))).toBe("去味终态：0 命中（干净）。");
  expect(formatLintReportDigest({ ...report(many, {}), degraded: true })).toMatch(/^lint 引擎缺位/);
  // A report without its summary yields no digest at all, unlike the empty but complete report
  // above.
  expect([undefined, [], { issues: [] }].map(formatLintReportDigest)).toEqual(["", "", ""]);
});
