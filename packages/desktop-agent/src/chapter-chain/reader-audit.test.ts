import { gzipSync } from "node:zlib";
import { beforeAll, expect, test, vi } from "vitest";
import { sampleDocument } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { isLintSourceMechanicallyConfirmed, projectLintReportForL2 } from "./lint-findings";
import { buildReaderAuditVars, createReaderAuditNode } from "./reader-audit";
import { tagChinese } from "./word-tagger";

useShippedPrompts();
beforeAll(() => {
  // The rejected calls below make the node log errors; at this level they stay out of the test
  // output.
  logger.level = "silent";
});

/**
 * Valid as it stands, so it passes the schema unchanged and a test can spoil single fields of a
 * copy.
 */
const finding = { severity: "block", quote: "灰堆是凉的", location: "开头", explanation: "上一章还在烧" };
const reply = (...findings: object[]) =>
  JSON.stringify({ verdict: "revise", summary: "改一段", dimensions: [{ name: "连续性", findings }] });
const audit = (generate: GenerateFunction, artifacts: Record<string, unknown> = {}) =>
  createReaderAuditNode({ generate }).run({ requirement: "", run: { artifacts } as unknown as RunSnapshot });

test("the prompt asks for what the node reads, and its own example is a good reply", async () => {
  const { system, userTemplate } = await loadAgentPrompt("multi-review-agent");
  const variables = buildReaderAuditVars({ artifacts: {} });
  // A placeholder that no variable fills and a variable that no placeholder uses both fail here,
  // and so does a placeholder used twice, since the matches are not reduced to distinct names.
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(Object.keys(variables).sort());
  // With the m flag, ^ and $ match at line ends, so the example has to stand on a single line of
  // the prompt, from its first brace to its last.
  const example = system.match(/^\{.*\}$/m)![0];
  const generate = vi.fn<GenerateFunction>(async () => ({ content: example, finishReason: "stop" }));
  const draft = { title: "", text: "灰堆是凉的。" };
  expect(await audit(generate, { "draft.initial": draft })).toEqual({
    stateKey: "review.latest",
    artifact: JSON.parse(example),
  });
  expect(generate.mock.lastCall![0].messages[0]?.content).toContain("灰堆是凉的。");
});

test("mends odd words of a finding, and leaves out alone what has no quote", async () => {
  // The unknown severity falls back to "warn" and the missing location to an empty text; the
  // unknown attribution and source disappear, as does score, which the schema does not know.
  const odd = { ...finding, severity: "critical", attribution: "foo", source: "human", score: 1, location: undefined };
  const content = reply({ ...finding, quote: "" }, odd, finding);
  const generate = vi.fn<GenerateFunction>(async () => ({ content, finishReason: "stop" }));
  const { artifact } = await audit(generate);
  // toStrictEqual also fails on keys that are present but undefined, so this proves that the
  // mended finding has no attribution or source key left.
  expect(artifact).toStrictEqual({
    verdict: "revise",
    summary: "改一段",
    dimensions: [{ name: "连续性", findings: [{ ...finding, severity: "warn", location: "" }, finding] }],
    reasons: [],
  });
  // An unusable finding does not fail the reply, so no second attempt is spent on it.
  expect(generate).toHaveBeenCalledOnce();
});

test("without a review the author decides", async () => {
  const { artifact } = await audit(() => Promise.reject(new Error("quota")));
  expect(artifact).toEqual({
    verdict: "escalate",
    summary: "Reader-Audit 解析失败，需人工介入（2 次尝试均失败：quota）",
    dimensions: [],
    reasons: ["reader-audit-parse-failure"],
  });
  // An abort is no failed attempt: it has to leave the node as a rejection and must not turn into
  // an "escalate" review.
  await expect(audit(() => Promise.reject(createAbortError()))).rejects.toMatchObject({ name: "AbortError" });
});

test("the reviewer of a long novel gets what concerns the chapter", () => {
  const { asset_cards, episode_outlines, emotion_curve, scene_graph } = sampleDocument({ chapters: 300 });
  const episodeId = episode_outlines![100]!.id;
  const scenes = scene_graph!.nodes.filter((scene) => scene.episodeId === episodeId);
  const decision = { summary: "留下", reason: "腿伤", risk: "慢", status: "decided" };
  // d0 belongs to another chapter and drops out, which leaves the total of 12. Ten of these are
  // shown, newest first, so d12 to d3 remain and the two oldest, d2 and d1, are cut although d1
  // names this very chapter.
  const story_decisions = Array.from({ length: 13 }, (_, at) => ({
    ...decision,
    id: `d${at}`,
    createdAt: `2026-01-${at + 10}`,
    ...(at === 0 && { relatedEpisodeId: "elsewhere" }),
    ...(at === 1 && { relatedEpisodeId: episodeId }),
  }));
  // 7 and 80 share no factor, so the story times are 0 to 79, each once, in mixed order. The
  // newest 50 are therefore 30 to 79, and they must come out sorted.
  const presence_signal = Array.from({ length: 80 }, (_, at) => ({ factPath: `/${at}`, storyTime: (at * 7) % 80 }));
  const artifacts = {
    chapter_brief_input: { episodeId },
    "draft.initial": { text: "他心中一紧。".repeat(40) },
    asset_cards,
    episode_outlines,
    emotion_curve,
    scene_graph: { ...scene_graph, nodes: scene_graph!.nodes.toReversed() },
    story_decisions,
    presence_signal,
    research_brief: { brief: { plan: "从雨夜写起" }, rounds: 2 },
  };
  const tools = { tagChinese, compress: (text: string) => gzipSync(text, { level: 9 }).length };
  const variables = buildReaderAuditVars({ artifacts }, tools);
  const read = (name: keyof typeof variables) => JSON.parse(variables[name]!);

  expect(read("storyPlan")).toHaveLength(scenes.length);
  expect(variables.castCards).toMatch(/"oocAnchors":.*"speechStyle":/);
  expect(variables.castCards!.length).toBeLessThan(20_000);
  for (const signal of read("l1Hotspots").signals) expect(signal).toMatchObject({ flagged: true });
  expect(read("decidedDecisions")).toMatchObject({ truncated: true, total: 12 });
  expect(read("decidedDecisions").decisions.map(({ id }: { id: string }) => id)).toEqual(
    [12, 11, 10, 9, 8, 7, 6, 5, 4, 3].map((at) => `d${at}`),
  );
  const times = read("presenceContext").map(({ storyTime }: { storyTime: number }) => storyTime);
  expect(times).toEqual(Array.from({ length: 50 }, (_, at) => at + 30));
  expect(variables.emotionCurve!.length).toBeLessThan(20_000);
  expect(read("researchBrief")).toEqual({ plan: "从雨夜写起" });
  // These artifacts are absent from the run, and their variables still have to be strings that a
  // template can take.
  expect([variables.lintReport, variables.worldStateContext, variables.briefIntent]).toEqual(['""', '""', "{}"]);

  const stateAtT = { at: 3, subjects: [{ subjectId: "贺四", state: { 左手: "刀伤" } }] };
  // No tools are passed here, so this also runs the measurement of the prose without a tagger or a
  // compressor.
  const told = (chapter_brief: object) =>
    buildReaderAuditVars({ artifacts: { ...artifacts, chapter_brief, world_state_snapshot: stateAtT } });
  // The brief contains the snapshot word for word, so the variable just points to it; the brief in
  // the next check does not, and the state is written out.
  expect(told({ plotPoints: [{ stateAtT }] }).worldStateContext).not.toContain("刀伤");
  expect(told({ goal: "" }).worldStateContext).toContain("刀伤");
});

test("a lint report shrinks to its most frequent rules", () => {
  const issue = (ruleId: string, match: string, review = "agent") => ({ ruleId, title: `${ruleId}名`, match, review });
  const many = Array.from({ length: 30 }, (_, at) => issue(`rule-${at + 10}`, "然而"));
  // This character takes two UTF-16 units, so a cut by string length would keep 20 of them, not
  // the expected 40.
  const long = "𠮷".repeat(50);
  // The first two of the "slow" matches are equal once trimmed, and the third keeps one space for
  // its run of whitespace. That makes the fourth the third distinct excerpt, and "慢慢" finds no
  // room, though it still counts towards the 5. The "human" issue is not counted.
  const issues = [
    ...many,
    ...["缓缓", " 缓缓 ", "缓 \n 缓", long, "慢慢"].map((match) => issue("slow", match)),
    issue("slow", "不算", "human"),
  ];
  const density = { ruleId: "dash", hits: 9, perKilo: 3.5, samples: ["一", " ", "三", "四"], line: 1 };
  const projection = projectLintReportForL2({ issues, densityIssues: [density] });
  // 31 rules go in, "slow" and the thirty others, so six are dropped and the projection is marked
  // as truncated.
  expect(projection?.findings).toHaveLength(25);
  expect(projection?.findings.slice(0, 2)).toEqual([
    { ruleId: "slow", title: "slow名", count: 5, excerpts: ["缓缓", "缓 缓", `${"𠮷".repeat(40)}…`] },
    { ruleId: "rule-10", title: "rule-10名", count: 1, excerpts: ["然而"] },
  ]);
  expect(projection).toMatchObject({ densityIssues: [{ ruleId: "dash", hits: 9, perKilo: 3.5 }], truncated: true });
  expect(projection?.densityIssues[0]?.samples).toEqual(["一", "", "三"]);
  expect(projectLintReportForL2({ issues })).toBeUndefined();
});

// Whitespace is ignored when texts are compared, the ideographic space included, while a rule id
// has to match as a whole once trimmed: "slower" does not pass for "slow". A blank quote confirms
// nothing, although a blank text is contained in any other.
test.each([
  ["the hit stands in the quote", { quote: "他 缓缓\u3000抬头" }, true],
  ["the quote stands in the line of a hit", { quote: "月色" }, true],
  ["a rule by its name", { quote: "无关", subClass: " dash " }, true],
  ["a sample", { quote: "破——折" }, true],
  ["something else", { quote: "无关", subClass: "slower" }, false],
  ["nothing", { quote: " " }, false],
])("a finding is confirmed by %s", (_, claimed, expected) => {
  const issues = [{ ruleId: "slow", match: "缓缓", context: { current: "月色很好" } }];
  const report = { issues, densityIssues: [{ ruleId: "dash", samples: ["破—— 折"] }] };
  expect(isLintSourceMechanicallyConfirmed(claimed, report)).toBe(expected);
  // A report wrapped in a list is not a report, so even the claims that hold above are refused.
  expect(isLintSourceMechanicallyConfirmed(claimed, [report])).toBe(false);
});
