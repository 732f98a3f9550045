/*
 * Drives the revision guard node through each of its outcomes, with a generate function that
 * returns a fixed verdict. `runWith` builds a run whose draft still has the former text and the
 * rewritten passage beside it, and `guard` runs the node on it. The tests look at two places: the
 * result, whose stateKey says whether the draft or the guard report is handed back, and
 * run.artifacts, which the node also changes in place. The last test covers the list of findings
 * that goes into an error message.
 */
import type { GuardFinding, RevisionIntent } from "@tessary/shared-contracts";
import { buildSelectionAnchor, GUARD_DRIFT_PATTERN_LABELS_ZH } from "@tessary/shared-contracts";
import { beforeAll, expect, test, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { createRevisionGuardNode, formatFindingDetail } from "./revision-guard";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});

const TEXT = "灰堆是凉的。\n贺四没有说话。\n鱼要凉了。";
const QUOTE = "贺四没有说话。";
/**
 * The quote takes the positions 7 to 14 of TEXT: six characters and a line break stand before it,
 * and it is seven long.
 */
const intent: RevisionIntent = {
  change: { summary: "收紧" },
  lockedItems: [{ field: "人称", authority: "hard" }],
  rationale: { source: "user-directive", note: "" },
  provenance: { rawUserInstruction: "短些", compilerNote: "" },
  scope: { anchor: buildSelectionAnchor(TEXT, QUOTE, 7, 14) },
};
const finding: GuardFinding = {
  pattern: "agency-removal",
  violatedScope: "他的主意",
  authority: "soft",
  evidence: { before: "跳", after: "被推", explanation: "成了别人的主意" },
};
/**
 * Returns a fresh mock for each test, so calls can be counted; `more` adds findings or other
 * fields to the reply.
 */
const judging = (verdict: string, more = {}) =>
  vi.fn<GenerateFunction>(async () => ({ content: JSON.stringify({ verdict, ...more }), finishReason: "stop" }));

/** The run as the writer leaves it after rewriting one passage. */
const runWith = (passageText: string, more: Record<string, unknown> = {}) =>
  ({
    artifacts: { "draft.initial": { title: "鱼", text: TEXT, passageText }, revision_intent: intent, ...more },
  }) as unknown as RunSnapshot;
const guard = (run: RunSnapshot, generate: GenerateFunction) =>
  createRevisionGuardNode({ generate }).run({ requirement: "", run });

test("the prompt asks for what the node fills in, names every drift, and its example is a good reply", async () => {
  const { system, userTemplate } = await loadAgentPrompt("revision-guard-agent");
  for (const pattern of Object.keys(GUARD_DRIFT_PATTERN_LABELS_ZH)) expect(system).toContain(pattern);
  const example = JSON.parse(system.match(/^\{.*\}$/m)![0]);
  const generate = judging(example.verdict, example);
  const run = runWith("他不响。", { chapter_brief: { goal: "对信" } });
  // toMatchObject, because the stored report also holds what the model did not send, such as the
  // texts before and after.
  expect((await guard(run, generate)).artifact).toMatchObject(example);

  const prompt = generate.mock.lastCall![0].messages[0]!.content;
  // The last entry shows that the rewrite was flagged: going from seven characters to four is
  // enough for the hint to appear in the prompt.
  const variables = [
    "短些",
    '"人称"',
    '{"goal":"对信"}',
    "【选区前文】\n灰堆是凉的。\n",
    QUOTE,
    "他不响。",
    "（聚焦参考",
  ];
  for (const part of variables) expect(prompt).toContain(part);
  // Eight placeholders for the eight variables that runGuardL2 fills in; the next check finds none
  // left over, and no note on structural edits, since the intent does not ask for one.
  expect(userTemplate.match(/\{\{\w+\}\}/g)).toHaveLength(8);
  expect(prompt).not.toMatch(/\{\{|【结构编辑标记】/);
});

test("lets a clean passage in, and the next lap can revise that passage again", async () => {
  const run = runWith("贺四不响。");
  // The reply carries a finding in spite of its clean verdict, and the report must not keep it.
  const first = await guard(run, judging("clean", { findings: [finding] }));
  expect(first).toEqual({
    stateKey: "draft.initial",
    artifact: { title: "鱼", text: TEXT.replace(QUOTE, "贺四不响。") },
  });
  expect(run.artifacts.revision_guard).toMatchObject({ verdict: "clean", findings: [], summary: "保义通过" });

  const draft = first.artifact as Record<string, unknown>;
  // The second lap works because the first moved the anchor in revision_intent onto "贺四不响。"; with
  // the former anchor its quote would no longer be in the text.
  run.artifacts["draft.initial"] = { ...draft, passageText: "没人响。" };
  const second = await guard(run, judging("clean"));
  expect(second.artifact).toEqual({ title: "鱼", text: TEXT.replace(QUOTE, "没人响。") });
  // The node has put a new intent into the run and left the object shared by these tests as it
  // was.
  expect(intent.scope?.anchor.quote).toBe(QUOTE);
});

test("holds a doubtful passage until the author lets it through, once", async () => {
  const run = runWith("贺四被推上船。");
  const { stateKey, artifact } = await guard(run, judging("soft-violation", { findings: [finding] }));
  expect(stateKey).toBe("revision_guard");
  expect(artifact).toMatchObject({ summary: "软锁越界，等作者 art-mode 决定", beforeText: QUOTE });

  // The held report goes back into the run by hand, since the node returned it without storing it.
  // The override takes effect together with that report.
  Object.assign(run.artifacts, { revision_guard: artifact, revision_guard_override: "force-accept" });
  const generate = judging("soft-violation");
  const forced = await guard(run, generate);
  expect(forced.artifact).toEqual({ title: "鱼", text: TEXT.replace(QUOTE, "贺四被推上船。") });
  // The author's decision stands in for a verdict, so no model is asked.
  expect(generate).not.toHaveBeenCalled();
  expect(run.artifacts.revision_guard).toMatchObject({ verdict: "clean", forceAccepted: true, findings: [finding] });
  // Used up: a later rewrite has to be judged anew.
  expect(run.artifacts).not.toHaveProperty("revision_guard_override");
});

test("has nothing to guard when the whole chapter was written", async () => {
  const generate = judging("clean");
  const run = runWith("", { revision_intent: { ...intent, scope: undefined } });
  // The draft comes back as it was, with its passageText still in it.
  expect(await guard(run, generate)).toEqual({ stateKey: "draft.initial", artifact: run.artifacts["draft.initial"] });
  expect(run.artifacts.revision_guard).toMatchObject({ verdict: "clean", skipped: true });
  expect(generate).not.toHaveBeenCalled();
});

const twice = { "draft.initial": { text: `${QUOTE}${QUOTE}`, passageText: "他不响。" } };
/**
 * The two copies begin at 0 and 7, and the hint says 3, so it settles on neither.
 */
const anywhere = { quote: QUOTE, prefix: "", suffix: "", rangeHint: { from: 3, to: 10 } };
test.each<[string, Record<string, unknown>, GenerateFunction, string]>([
  ["an unknown verdict", {}, judging("violation"), "保义裁判失败（L2 2 次尝试均失败）"],
  ["a broken lock", {}, judging("hard-violation", { findings: [finding] }), "他的主意（agency-removal）：跳 → 被推"],
  ["no passage", { "draft.initial": { text: TEXT } }, judging("clean"), "缺 passageText"],
  [
    "a passage that stands there twice",
    { ...twice, revision_intent: { ...intent, scope: { anchor: anywhere } } },
    judging("clean"),
    "段落定位失败（ambiguous）",
  ],
  [
    "an anchor without its place",
    { revision_intent: { ...intent, scope: { anchor: { quote: QUOTE } } }, ...twice },
    judging("clean"),
    "",
  ],
])("never passes a rewrite after %s", async (_, artifacts, generate, message) => {
  const run = runWith("他不响。", artifacts);
  // A deep copy, since the node works on the artifacts in place and a mere reference would show
  // the same changes on both sides.
  const before = structuredClone(run.artifacts["draft.initial"]);
  const { stateKey, artifact } = await guard(run, generate);
  expect(stateKey).toBe("revision_guard");
  expect(artifact).toMatchObject({ error: true, message: expect.stringContaining(message) });
  expect(run.artifacts["draft.initial"]).toEqual(before);
});

test("an abort ends the run", async () => {
  const aborted = guard(runWith("他不响。"), () => Promise.reject(createAbortError()));
  await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
});

test("lists three findings and counts the others", () => {
  // Without a text on the "after" side the arrow is left out. Five findings go in, three are
  // listed, two are counted.
  const silent = { ...finding, evidence: { ...finding.evidence, after: "" } };
  expect(formatFindingDetail([silent, ...Array(4).fill(finding)]).split("\n")).toEqual([
    "",
    "越界明细：",
    "  • [soft] 他的主意（agency-removal）",
    "  • [soft] 他的主意（agency-removal）：跳 → 被推",
    "  • [soft] 他的主意（agency-removal）：跳 → 被推",
    "  （另有 2 条，详见审核）",
  ]);
});
