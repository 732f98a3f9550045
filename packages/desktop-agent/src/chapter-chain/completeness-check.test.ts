/*
 * Tests the completeness check on what it tells the model and what it makes of the reply. The
 * first two tests run the whole node through check, with a stub in place of the model. The other
 * two call the functions for written chapters and for the theme directly.
 */
import { assembleChapterChainArtifacts } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { sampleDocument } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import {
  createCompletenessVerifyNode,
  deriveWrittenEpisodeIds,
  readProjectTheme,
  renderWrittenChapters,
} from "./completeness-check";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/** The node's result and what the model was given, by the heading above it. */
async function check(artifacts: Record<string, unknown>, content: string) {
  // The stub gives the same reply to every call, so a second attempt cannot turn out better than
  // the first.
  const generate = vi.fn<GenerateFunction>(async () => ({ content, finishReason: "stop" }));
  const run = { projectPath: "/novel", artifacts } as unknown as RunSnapshot;
  const { stateKey, artifact } = await createCompletenessVerifyNode({ generate }).run({ requirement: "", run });
  expect(stateKey).toBe("completeness_verify_result");
  const prompt = generate.mock.calls[0]![0].messages[0]!.content;
  // Takes the one line below the heading's line, since the dot stops at a line break. A heading
  // that is not in the prompt gives an empty text.
  const given = (heading: string) => prompt.match(new RegExp(`【${heading}】.*\n(.*)`))?.[1] ?? "";
  return { artifact, given, calls: generate.mock.calls.length };
}

test("the prompt shows the model the story's threads, and its own example is a good reply", async () => {
  // Only this query gets an answer. The one for the world state has none, which is why the note on
  // gaps between appearances says below that it is not available.
  answerTools({ query_mentions: () => ({ ok: true, rows: [] }) });
  const { system } = await loadAgentPrompt("completeness-verify-agent");
  expect(system).not.toContain("{{");
  const document = sampleDocument({ chapters: 40 });
  // Position 20 is the 21st of 40 chapters. The current one counts as written, hence the two lists
  // of 21 below.
  const episodeId = document.episode_outlines![20]!.id;
  const artifacts = {
    ...assembleChapterChainArtifacts(document, episodeId),
    growth_curve: document.growth_curve,
    "draft.initial": { text: "“谁先到的？”贺四问。" },
    arc_snapshot: '{"synopsis":"第一卷"}',
  };
  // The reply is the example line from the system prompt itself, so a prompt whose example no
  // longer fits the expected shape fails here.
  const { artifact, given } = await check(artifacts, system.match(/^\{.*\}$/m)![0]);
  expect(artifact).toMatchObject({ findings: [{ category: "promise" }], degraded: false });
  expect(given("正文")).toBe("“谁先到的？”贺四问。");
  expect(given("最近一卷的小结")).toBe('{"synopsis":"第一卷"}');
  expect(JSON.parse(given("已写的章"))).toHaveLength(21);
  const candidates = JSON.parse(given("长线清单"));
  expect(candidates.writtenEpisodeIds).toHaveLength(21);
  expect(candidates.arc.length).toBeGreaterThan(0);
  expect(candidates.appearanceGapNote).toBe("出场间隔统计不可用：世界状态查询不可用");
});

test("asks for a human look when the model gives no usable judgement", async () => {
  const finding = { category: "arc", verdict: "missing", entityId: "c1", entityLabel: "贺四", quote: "" };
  const { artifact, calls, given } = await check({}, JSON.stringify({ summary: "尚可", findings: [finding] }));
  // After two attempts the node gives up without throwing. The artifact is marked as degraded, and
  // the finding from the refused reply is not carried over.
  expect(calls).toBe(2);
  expect(artifact).toMatchObject({
    findings: [],
    summary: expect.stringMatching(/^创作完整性审核解析失败，需人工介入（2 次尝试均失败：.+）$/s),
    degraded: true,
  });
  // Without outlines the list of threads is degraded too, but the model is asked all the same.
  expect(JSON.parse(given("长线清单"))).toMatchObject({ degraded: true, writtenEpisodeIds: [] });
});

test("counts the chapters up to the current one as written, and says why there are none", () => {
  // The outlines are out of order on purpose. Up to index 3 there are e1, e3 and e2, and they keep
  // their order in the list instead of being sorted. The entry without an index is not counted,
  // and an empty title is left out of the rendering.
  const outlines = [4, 1, 3, 2, 5].map((index) => ({
    id: `e${index}`,
    index,
    title: index === 1 ? "" : `第${index}回`,
  }));
  const written = deriveWrittenEpisodeIds([...outlines, { id: "e6" }], "e3");
  expect(written.ids).toEqual(["e1", "e3", "e2"]);
  expect(JSON.parse(renderWrittenChapters(outlines, written))).toEqual([
    { id: "e1" },
    { id: "e3", title: "第3回" },
    { id: "e2", title: "第2回" },
  ]);
  // No outlines, no current chapter, and a chapter that is not among the outlines. Each gives a
  // list whose first entry holds the reason, so that the model does not take an empty list for a
  // fact.
  const notes = [
    [undefined, "e3"],
    [outlines, undefined],
    [outlines, "e9"],
  ].map(([raw, id]) => JSON.parse(renderWrittenChapters(raw, deriveWrittenEpisodeIds(raw, id as string)))[0].note);
  expect(notes).toEqual([
    "覆盖率统计降级：无 episode_outlines 数据",
    "覆盖率统计降级：无 currentEpisodeId（无法定位本章）",
    "覆盖率统计降级：currentEpisodeId 不在 episode_outlines 内",
  ]);
});

test("a damaged theme is ignored whole", () => {
  expect(readProjectTheme({ declaredThemes: ["宽恕"] })).toEqual({ declaredThemes: ["宽恕"] });
  // One bad member is enough: the 3 among the themes, or a mapping that is plain text, also
  // discards the theme 宽恕 beside it.
  for (const damaged of [
    {},
    { declaredThemes: ["宽恕", 3] },
    { declaredThemes: ["宽恕"], themeMappings: ["灯"] },
    [],
  ]) {
    expect(readProjectTheme(damaged)).toBeUndefined();
  }
});
