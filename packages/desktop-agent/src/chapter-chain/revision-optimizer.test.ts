/*
 * Runs the optimizer node against a fake model that gives one fixed reply, and checks what the
 * node stores and what it sent to the model. The cases follow the node's own branches: a passage
 * is found, no passage is found, the model is not asked at all, or the model fails. The shared
 * draft, finding and reply are built so that the reply disagrees with what the node must store,
 * which shows which parts the node overrules.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { buildRevisionOptimizerVars, createRevisionOptimizerNode } from "./revision-optimizer";

useShippedPrompts();
// The failing case makes the node log a warning, which would clutter the test output.
beforeAll(() => {
  logger.level = "silent";
});

/**
 * The line breaks stand at index 6 and 20 and the length is 26, so the second line starts at 7.
 * The ranges expected below rest on these numbers.
 */
const TEXT = "灰堆是凉的。\n贺四没有说话。他解了缆绳。\n鱼要凉了。";
const finding = { severity: "warn", quote: "没有说话", location: "中段", explanation: "太直" };
/**
 * The null dimension and the one without findings have to be passed over without an error.
 */
const reviewOf = (...findings: object[]) => ({ dimensions: [{ name: "叙事", findings }, null, { name: "空" }] });
const anchor = { quote: "灰堆", prefix: "", suffix: "", rangeHint: { from: 0, to: 2 } };
/**
 * Both the source and the scope are ones the node must not take over from a model: it puts its own
 * in their place.
 */
const reply = {
  change: { summary: "收紧" },
  lockedItems: [],
  rationale: { source: "user-directive", note: "太直" },
  provenance: { rawUserInstruction: "改", compilerNote: "整段。" },
  scope: { anchor },
};

/**
 * Given artifacts are spread last, so a case can replace the default draft.
 */
function optimize(artifacts: Record<string, unknown>, content = JSON.stringify(reply)) {
  const generate = vi.fn<GenerateFunction>(async () => ({ content, finishReason: "stop" }));
  const run = { artifacts: { "draft.initial": { text: TEXT }, ...artifacts } } as unknown as RunSnapshot;
  return { generate, result: createRevisionOptimizerNode({ generate }).run({ requirement: "", run }) };
}

test("the prompt asks for what the node fills in, and its own example is a good reply", async () => {
  const { system, userTemplate } = await loadAgentPrompt("revision-optimizer-agent");
  const variables = buildRevisionOptimizerVars({ artifacts: {} });
  // Compares the names in both directions: a placeholder that nobody fills fails here, and so does
  // a variable the template never uses.
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(Object.keys(variables).sort());
  const example = system.match(/^\{.*\}$/m)![0];
  const { change, lockedItems } = JSON.parse(example);
  const { result } = optimize({ "review.latest": reviewOf(finding) }, example);
  expect((await result).artifact).toMatchObject({ change, lockedItems });
});

test("has the lines rewritten that the first true quote stands in", async () => {
  // The info finding is not projected and the second quote is not in the draft, so the third
  // decides. It matches although its punctuation differs and it runs over a line break, and the
  // range grows to whole lines, 7 to 26.
  const findings = [
    { ...finding, severity: "info", quote: "灰堆" },
    { ...finding, quote: "没有这句" },
    { ...finding, quote: "他解了缆绳,鱼…", location: "" },
    finding,
  ];
  const { generate, result } = optimize({ "review.latest": reviewOf(...findings) });
  const { stateKey, artifact } = await result;
  const quote = "贺四没有说话。他解了缆绳。\n鱼要凉了。";
  expect(stateKey).toBe("revision_intent");
  expect(artifact).toEqual({
    ...reply,
    rationale: { source: "audit-finding", note: "太直" },
    scope: { anchor: { quote, prefix: "灰堆是凉的。\n", suffix: "", rangeHint: { from: 7, to: TEXT.length } } },
  });
  const prompt = generate.mock.lastCall![0].messages[0]!.content;
  expect(prompt).toContain(`【要改的文字】\n${quote}\n`);
  expect(prompt).not.toContain('"quote":"灰堆"');
});

test("has the whole chapter rewritten when no quote is found among the first eight", async () => {
  const lost = { ...finding, quote: "没有这句" };
  // The findable quote comes ninth, behind the eight that the projection lets through, so it is
  // never looked for.
  const { generate, result } = optimize({ "review.latest": reviewOf(...Array(8).fill(lost), finding) });
  const { artifact } = await result;
  expect(artifact).not.toHaveProperty("scope");
  expect(artifact).toMatchObject({ provenance: { compilerNote: expect.stringMatching(/^整段。〔机械附注〕/) } });
  expect(generate.mock.lastCall![0].messages[0]!.content).toContain(TEXT);
});

const noOp = (reason: string) => ({ optimizerNoOp: true, nodeId: "revision-optimizer-node", reason });
test.each<[string, Record<string, unknown>, unknown]>([
  ["there is no review yet", {}, noOp("no-review-latest")],
  ["there is no draft", { "review.latest": reviewOf(finding), "draft.initial": {} }, noOp("empty-draft-initial")],
  ["the author has given a directive", { "review.latest": reviewOf(finding), revision_intent: reply }, reply],
])("asks no model when %s", async (_, artifacts, expected) => {
  const { generate, result } = optimize(artifacts);
  expect(await result).toEqual({ stateKey: "revision_intent", artifact: expected });
  expect(generate).not.toHaveBeenCalled();
});

test("a model that fails twice leaves a signal, and the former directive as it was", async () => {
  // A directive with this source is the node's own from an earlier lap, so it does not keep the
  // model from being asked.
  const former = { ...reply, rationale: { source: "audit-finding", note: "" } };
  const { generate, result } = optimize({ "review.latest": reviewOf(finding), revision_intent: former }, "{}");
  expect(await result).toMatchObject({
    stateKey: "optimizer_failed",
    artifact: { optimizer_failed: true, message: expect.stringContaining("parseRevisionIntent 返 null") },
  });
  // An unusable reply is asked for once more before the node gives up.
  expect(generate).toHaveBeenCalledTimes(2);
});
