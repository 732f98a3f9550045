/*
 * Checks the plan review from the shipped prompt to the stored artifact, with a scripted function
 * in place of the model. Some tests run the whole node, to see what is sent and what a failure
 * turns into; others call the parser, the verdict reader and the prompt variables directly. The
 * last one uses a long sample novel to make sure that the prompt does not grow with the book.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { sampleDocument } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import {
  buildBriefReviewerVars,
  createBriefReviewerNode,
  normalizePlanReviewVerdict,
  parsePlanReviewOutput,
} from "./brief-review";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});

const finding = { dimension: "Pacing", severity: "soft", grounding: "plotPoints", note: "赶路太多" };
/**
 * Builds a reply with one finding for each severity given, all alike otherwise.
 */
const reply = (verdict: string, ...severities: string[]) =>
  JSON.stringify({ verdict, summary: "可写", findings: severities.map((severity) => ({ ...finding, severity })) });
const review = (generate: GenerateFunction, artifacts = {}) =>
  createBriefReviewerNode({ generate }).run({ requirement: "", run: { artifacts } as unknown as RunSnapshot });

test("the prompt asks for what the node reads, and its own example is a good reply", async () => {
  const { system, userTemplate } = await loadAgentPrompt("brief-reviewer-agent");
  const variables = buildBriefReviewerVars({ artifacts: {} });
  // Both lists are sorted but not freed of duplicates, so this fails for a placeholder without a
  // variable, a variable without a placeholder, and a placeholder used twice.
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(Object.keys(variables).sort());
  // Variables are filled into the user template. A placeholder in the system prompt would reach
  // the model as it stands.
  expect(system).not.toContain("{{");
  expect(variables.emotionCurve).toBe('""');

  // Replies with the first line of the system prompt that is a whole JSON object, so an example
  // that no longer fits the parser fails here.
  const generate = vi.fn<GenerateFunction>(async () => ({
    content: system.match(/^\{.*\}$/m)![0],
    finishReason: "stop",
  }));
  const decision = {
    id: "d",
    summary: "老秦没有死",
    reason: "后面要用",
    risk: "穿帮",
    createdAt: "2026-01-01T00:00:00Z",
  };
  const story_decisions = [{ ...decision, status: "decided" }];
  const { artifact } = await review(generate, { chapter_brief: { goal: "对信" }, story_decisions });
  expect(artifact).toMatchObject({ verdict: "revise", findings: [{ severity: "hard" }, { severity: "soft" }] });
  // The decision has to stand before the brief, with its reason in brackets. The flag `s` lets
  // `.*` run across the lines between them.
  expect(generate.mock.calls[0]![0].messages[0]!.content).toMatch(/- 老秦没有死（后面要用）\n.*\{"goal":"对信"\}/s);
});

// In turn: unknown and empty severities count as soft, so "Revise" becomes a pass with a remark; "
// BLOCK " counts as hard despite its case and spaces; soft findings do not weaken an escalation; a
// hard finding does not overturn a pass.
test.each([
  ["Revise", ["soft", "", "minor"], "pass", "可写（soft-only findings——无 hard 缺陷不触发重编回环，随任务卡附注呈现）"],
  ["需改", ["soft", " BLOCK "], "revise", "可写"],
  ["escalate", ["soft"], "escalate", "可写"],
  ["放行", ["hard"], "pass", "可写"],
])("a verdict %s with faults %j counts as %s", (verdict, severities, expected, summary) => {
  // Prose and a code fence around the JSON must not matter.
  const parsed = parsePlanReviewOutput(`审完了：\n\`\`\`json\n${reply(verdict, ...severities)}\n\`\`\``);
  expect(parsed).toMatchObject({
    verdict: expected,
    summary,
    findings: severities.map(() => ({ dimension: "pacing" })),
  });
});

// "pass after revise" holds words of two verdicts, and the stricter one wins. "审核不通过" contains
// "通过" but must not be read as a pass; undefined makes the parser throw.
test.each([
  ["建议上报作者", "escalate"],
  ["pass after revise", "revise"],
  ["审核通过", "pass"],
  ["审核不通过", undefined],
  ["不合格", undefined],
  ["收到", undefined],
])("reads the verdict %s as %s", (verdict, expected) => expect(normalizePlanReviewVerdict(verdict)).toBe(expected));

test("a model that fails twice lets the plan through, marked as unreviewed", async () => {
  // The JSON is well formed but "收到" is no verdict, so both attempts fail in the parser, not in
  // the call.
  const generate = vi.fn<GenerateFunction>(async () => ({ content: reply("收到"), finishReason: "stop" }));
  const { stateKey, artifact } = await review(generate);
  expect(generate).toHaveBeenCalledTimes(2);
  expect(stateKey).toBe("plan_review");
  expect(artifact).toEqual({
    verdict: "pass",
    summary: expect.stringMatching(
      /^规划审核失败（.*verdict "收到".*），跳过审核直通写作——skipped 标记，非 clean pass$/,
    ),
    findings: [],
    skipped: true,
  });
  // An abort must come through as an error. Turned into a skipped review, it would let a cancelled
  // run go on to the writer.
  await expect(review(() => Promise.reject(createAbortError()))).rejects.toMatchObject({ name: "AbortError" });
});

test("of a long novel the reviewer gets only what lies around the chapter", () => {
  const { episode_outlines, emotion_curve, scene_graph } = sampleDocument({ chapters: 300 });
  // Indexes 99 to 101 are the chapters 100 to 102, with chapter 101 as the current one.
  const [before, current, after] = episode_outlines!.slice(99, 102).map(({ id }) => id);
  const artifacts = { chapter_brief_input: { episodeId: current }, episode_outlines, scene_graph };
  const { episodeOutlines, emotionCurve } = buildBriefReviewerVars({ artifacts: { ...artifacts, emotion_curve } });
  expect(JSON.parse(episodeOutlines!)).toMatchObject({
    currentEpisodeId: current,
    episodes: [{ id: before }, { id: current }, { id: after }],
  });
  // The sample's curve refers to scenes by id, so the points expected are the scenes of these
  // three chapters.
  const near = scene_graph!.nodes.filter(({ episodeId }) => [before, current, after].includes(episodeId));
  const pointsOf = (curve: string) => JSON.parse(curve).points.map((point: { refId: string }) => point.refId);
  expect(pointsOf(emotionCurve!).sort()).toEqual(near.map(({ id }) => id).sort());

  // A curve by chapter has no scene ids to go by, just the number inside the reference. The long
  // notes make 300 points far too much to send whole.
  const byChapter = {
    unit: "chapter",
    points: episode_outlines!.map((_, at) => ({ refId: `第${at + 1}章-渡口`, note: "紧".repeat(90) })),
  };
  const chapters = buildBriefReviewerVars({ artifacts: { ...artifacts, emotion_curve: byChapter } }).emotionCurve;
  expect(pointsOf(chapters!)).toEqual(["第100章-渡口", "第101章-渡口", "第102章-渡口"]);
});
