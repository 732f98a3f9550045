import { estimateTextTokens } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { sampleDocument } from "../../../../tests/support/sample-project";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { setKnownProjects } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import { createStorySyncNode } from "./story-sync-node";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => setKnownProjects(async () => undefined));

interface Story {
  project?: object;
  reply?: string | Error;
  draft?: object;
}

async function propose({ project, reply = '{"patches":[]}', draft = { text: "他解下断剑。" } }: Story) {
  setKnownProjects(async () => (project ? { project: { ...project } } : { problem: "missing", error: "gone" }));
  const generate = vi.fn<GenerateFunction>(async () => {
    if (reply instanceof Error) throw reply;
    return { content: reply, finishReason: "stop" };
  });
  const artifacts = { "draft.initial": draft, chapter_brief_input: { episodeId: "episode-0012" } };
  const run = { runId: "r1", projectPath: "/长夜", artifacts } as unknown as RunSnapshot;
  const node = createStorySyncNode({ llm: { generate }, projectPath: "/长夜" });
  const { stateKey, artifact } = await node.run({ requirement: "", run });
  expect(stateKey).toBe("story.sync");
  const prompt = generate.mock.calls[0]?.[0].messages[0]?.content;
  return { artifact, prompt, task: prompt === undefined ? undefined : JSON.parse(prompt) };
}

const patch = (field: string, fieldVersion: number, more: object = {}) => ({
  field,
  action: "merge",
  data: { id: "断剑" },
  fieldVersion,
  generatedBy: "story-sync-agent",
  ...more,
});

it("shows the plan as it is stored, and proposes only what fits it", async () => {
  const project = {
    meta: { name: "长夜" },
    asset_cards: [{ id: "lin" }],
    episode_outlines: [{ id: "episode-0012", index: 11 }],
    growth_curve: null,
    scene_graph: { nodes: [] },
    field_metadata: { asset_cards: { version: 3 }, outline: { version: "2" } },
  };
  const patches = [
    patch("asset_cards", 3),
    patch("asset_cards", 2),
    patch("world_setting", 0, { action: "set" }),
    patch("promise_registry", 0),
  ];
  const { artifact, task } = await propose({ project, reply: JSON.stringify({ summary: "断剑成了信物", patches }) });
  expect(task).toMatchObject({
    chapterId: "episode-0012",
    candidate: { content: "他解下断剑。", chapterId: "episode-0012" },
  });
  expect(task.context).toEqual({
    chapterNumber: 11,
    novelTitle: "长夜",
    assetCards: project.asset_cards,
    episodeOutlines: project.episode_outlines,
    growthCurve: null,
    fieldVersions: { asset_cards: 3 },
  });
  expect(artifact).toEqual({
    runId: "r1",
    chapterId: "episode-0012",
    summary: "断剑成了信物",
    patches: [patch("asset_cards", 3)],
  });
});

it("proposes nothing when the model is of no use, and ends only with the run", async () => {
  const nothing = { runId: "r1", chapterId: "c12", summary: "0 patches from rules", patches: [], unread: true };
  const draft = { content: "他解下断剑。", chapterId: "c12" };
  const { artifact, task } = await propose({ draft, reply: "没有变化。" });
  expect(artifact).toEqual(nothing);
  expect(task).toMatchObject({ candidate: { content: "他解下断剑。" }, context: { fieldVersions: {} } });
  expect((await propose({ draft, reply: new Error("overloaded") })).artifact).toEqual(nothing);
  expect((await propose({ draft: null as never })).artifact).toMatchObject({ summary: "skip: no draft.initial" });
  await expect(propose({ reply: new DOMException("stopped", "AbortError") })).rejects.toThrow("stopped");
});

it("leaves out what is far from the chapter where the whole plan would be too long", async () => {
  const sent = async (project: object, text = "他解下断剑。") => {
    const { prompt, task } = await propose({ project, draft: { text } });
    expect(estimateTextTokens(prompt)).toBeLessThan(100_000);
    return task.context;
  };
  const novel = sampleDocument({ chapters: 500 });
  const context = await sent(novel);
  const near = Array.from({ length: 11 }, (_, at) => `episode-${String(at + 7).padStart(4, "0")}`);
  expect(context.episodeOutlines.map(({ id }: { id: string }) => id)).toEqual(near);
  expect(context.pacingCurve.points.length).toBeGreaterThan(0);
  for (const { refId } of context.pacingCurve.points) expect(near).toContain(refId);
  expect(context.emotionCurve.points.map(({ refId }: { refId: string }) => refId)).toContain("scene-0012-1");
  expect(context.assetCards).toEqual(novel.asset_cards);

  const filler = "灯".repeat(200);
  const cards = Array.from({ length: 1_500 }, (_, at) => ({
    id: `card-${at}`,
    type: "character",
    name: `第${at}号`,
    summary: filler,
    basics: { aliases: at === 7 ? ["断剑"] : [], identity: filler },
  }));
  const briefly = await sent({ ...novel, asset_cards: cards.slice(0, 700) });
  expect(briefly.assetCards).toHaveLength(700);
  expect(briefly.assetCards[7]).toEqual({ ...cards[7], basics: { aliases: ["断剑"] } });

  const relationship_graph = {
    nodes: cards.map(({ id }) => ({ id: `node-${id}`, assetCardId: id })),
    edges: [
      { from: "node-card-7", to: "node-card-9" },
      { from: "node-card-8", to: "node-card-9" },
    ],
  };
  const named = await sent({ ...novel, asset_cards: cards, relationship_graph });
  expect(named.assetCards).toMatchObject([{ id: "card-7" }]);
  expect(named.relationshipGraph).toMatchObject({
    nodes: [{ id: "node-card-7" }, { id: "node-card-9" }],
    edges: [{ from: "node-card-7" }],
  });
});
