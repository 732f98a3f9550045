/*
 * Drives the research verifier with tools answered in memory and a faked model, to see what
 * reaches the prompt and how often model and tools are called. How a verdict becomes an outcome
 * and how the counted facts are worded is tested directly, without a model.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useShippedPrompts } from "../../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import type { GenerateFunction } from "../../contracts/model-call";
import { loadAgentPrompt } from "../../model-calls/agent-prompts";
import { createAbortError } from "../../runs/abort";
import { logger } from "../../runs/logger";
import type { VerifierInput } from "../writer/research-chapter";
import { WRITER_READONLY_TOOL_IDS } from "../writer/research-tools";
import { buildAmmoText } from "./ammo-text";
import { createResearchVerifier, mapVerdictToOutcome } from "./research-verifier";

useShippedPrompts();
beforeEach(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

const deviation = { scene_ref: "s1", plan_says: "下山", brief_says: "留下", reason: "腿伤" };
const brief = { plan: "从雨夜写起", entries: [], issues: [], execution_plan: [], deviations: [] };
const chapter = { episodeId: "e1", chapterBrief: { goal: "对信" }, sceneGraph: {}, episodeOutlines: [] };
const input: VerifierInput = { ...chapter, brief };

/**
 * A verdict without objections; tests spread it and change single fields.
 */
const passed = {
  checklist: { entities_checked: true, sources_grounded: true, gaps_cleared: true, contradictions_zero: true },
  pass: true,
  gaps: [],
  suggestions: [],
  archive_issues: [],
};
const UNCHECKED = { kind: "pass", degraded: true };

/**
 * The tools answer with an empty object: no story is needed, only that the ids can be resolved.
 */
const offerTools = (ids: readonly string[]) => answerTools(Object.fromEntries(ids.map((id) => [id, () => ({})])));
const modelSaying = (content: string) => vi.fn<GenerateFunction>(async () => ({ content, finishReason: "stop" }));

test("shows the card, the research and the ledgers' facts, and reads the verdict", async () => {
  const calls = offerTools(WRITER_READONLY_TOOL_IDS);
  const { system, userTemplate } = await loadAgentPrompt("retrieval-agent");
  // The template's placeholders must be the four that the verifier fills in; one added or renamed
  // in the prompt fails here.
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual([
    "ammo",
    "chapterScenes",
    "chapterTask",
    "researchBrief",
  ]);

  // The example verdict in the system prompt serves as the model's reply, so the example itself
  // has to satisfy the schema. The pattern finds it only while it stands on a line of its own,
  // from brace to brace.
  const generate = modelSaying(`${system.match(/^\{.*\}$/m)![0]}\n<VERIFICATION_VERDICT_READY>`);
  const verify = createResearchVerifier({ generate, projectPath: "/novel" });
  expect(await verify(input)).toMatchObject({ kind: "gaps", verdict: { gaps: [{}], archive_issues: [{}] } });
  const [task] = generate.mock.lastCall![0].messages;
  // The space after the colon comes from the indented JSON in which card and brief are shown.
  for (const part of ['"goal": "对信"', '"plan": "从雨夜写起"', "（以下为机械统计事实"]) {
    expect(task?.content).toContain(part);
  }
  const asked = calls.length;
  // Only the brief differs. Episode id and scene graph are the same values, so the remembered
  // count is used and no tool is asked again.
  await verify({ ...input, brief: { ...brief, deviations: [deviation] } });
  expect(calls).toHaveLength(asked);
});

test("a check that fails lets the research pass, marked as unchecked", async () => {
  // A complete checklist with pass false and no gaps contradicts itself and is not accepted as a
  // verdict.
  const contradictory = modelSaying(JSON.stringify({ ...passed, pass: false }));
  const broken = vi.fn<GenerateFunction>(() => Promise.reject(new Error("quota")));
  offerTools(WRITER_READONLY_TOOL_IDS);
  // An unusable verdict is asked for once more, hence two calls; a model call that throws ends the
  // check after one.
  for (const [generate, calls] of [[contradictory, 2] as const, [broken, 1] as const]) {
    expect(await createResearchVerifier({ generate, projectPath: "/novel" })(input)).toEqual(UNCHECKED);
    expect(generate).toHaveBeenCalledTimes(calls);
  }
  // An abort must come out as an error, not as a pass.
  const aborted = createResearchVerifier({ generate: () => Promise.reject(createAbortError()), projectPath: "/novel" });
  await expect(aborted(input)).rejects.toMatchObject({ name: "AbortError" });

  // With one tool missing the check is given up before the model is called, although this model
  // would have passed the research.
  offerTools(WRITER_READONLY_TOOL_IDS.slice(1));
  const generate = modelSaying(JSON.stringify(passed));
  expect(await createResearchVerifier({ generate, projectPath: "/novel" })(input)).toEqual(UNCHECKED);
  expect(generate).not.toHaveBeenCalled();
});

// A deviation that nobody approved outweighs a passing verdict; the last row has the same
// deviation approved. The verdict itself is handed on unchanged.
test.each([
  ["pass", {}, [], undefined],
  ["escalate", { escalate: true }, [], undefined],
  ["escalate", {}, [deviation], undefined],
  ["pass", {}, [deviation], [deviation]],
])("comes to %s for %j with deviations %j, of which are approved %j", (kind, more, deviations, approved) => {
  const verdict = { ...passed, ...more };
  expect(mapVerdictToOutcome({ ...brief, deviations }, verdict, approved)).toEqual({ kind, verdict });
});

test("puts the ledgers' facts into lines", () => {
  const interval = { entryId: "断剑", basis: "patches" as const, lastStoryTime: 7, storyTimeGap: 2 };
  const span = { fromEpisodeIndex: 0, toEpisodeIndex: 1 };
  const arc = {
    arcRef: "line-a",
    name: "父亲的灯",
    arcKind: "line" as const,
    lastBeatEpisodeIndex: 1,
    chaptersSinceLastBeat: 19,
    span,
  };
  const lines = buildAmmoText({
    intervals: [
      interval,
      { ...interval, entryId: "old-qin", name: "老秦", basis: "mention", lastEpisodeId: "e4", chaptersAway: 12 },
    ],
    stagnantArcs: [arc],
    degradedReasons: ["弧节拍查询不可用"],
  }).split("\n");
  // The first two lines are the opening and the heading. The sword has no name, last episode or
  // chapter count, so its id stands in for the name and the story time gap is printed.
  expect(lines.slice(2)).toEqual([
    "- 断剑：距本章开场 storyTime 差 2（世界状态口径）",
    "- 老秦，最后露面 e4：隔了 12 章",
    "很久没有推进、也没有收束的线和成长：",
    "- 父亲的灯（叙事线）：连续 19 章没有推进",
    "（部分统计不可得：弧节拍查询不可用——相应建议可略）",
  ]);
});
