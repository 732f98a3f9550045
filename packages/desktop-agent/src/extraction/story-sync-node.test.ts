/*
 * Runs the story-sync node against an in-memory project and a fake model, and checks both the
 * prompt it sends and the artifact it returns. A shared helper installs the project, runs the node
 * once and parses the first prompt back from JSON. The cases cover which patches survive, what
 * happens when the model fails or the run is stopped, and how the prompt stays small for a long
 * novel.
 */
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
// The project lookup outlives a single test, so it is reset to keep one test's project out of the
// next.
afterEach(() => setKnownProjects(async () => undefined));

/**
 * An Error as reply is thrown by the fake model; without a project the lookup reports a problem
 * instead of a document.
 */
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
  // The default draft has no chapterId, so the episode's id is what ends up in the artifact.
  const artifacts = { "draft.initial": draft, chapter_brief_input: { episodeId: "episode-0012" } };
  const run = { runId: "r1", projectPath: "/长夜", artifacts } as unknown as RunSnapshot;
  const node = createStorySyncNode({ llm: { generate }, projectPath: "/长夜" });
  const { stateKey, artifact } = await node.run({ requirement: "", run });
  expect(stateKey).toBe("story.sync");
  // Looks at the first call only. It is undefined when the model was not asked, as with no draft.
  const prompt = generate.mock.calls[0]?.[0].messages[0]?.content;
  return { artifact, prompt, task: prompt === undefined ? undefined : JSON.parse(prompt) };
}

/**
 * The extra fields are spread last, so a case can replace the default action.
 */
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
    asset_cards: [{ id: "sword", type: "prop", name: "断剑" }],
    episode_outlines: [{ id: "episode-0012", index: 11, title: "断剑" }],
    growth_curve: null,
    scene_graph: { nodes: [] },
    field_metadata: { asset_cards: { version: 3 }, outline: { version: "2" } },
  };
  // The second patch was made against version 2 while the plan holds 3, and the last is for a
  // field the node filters out itself. Only the first of the four comes back.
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
  // A stored null stays null, and the textual version "2" is not passed on. There is no
  // otherCards, because the single card is named in the prose.
  expect(task.context).toEqual({
    chapterNumber: 12,
    novelTitle: "长夜",
    assetCards: project.asset_cards,
    episodeOutlines: [expect.objectContaining(project.episode_outlines[0] ?? {})],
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
  // This draft uses content instead of text and carries its own chapterId, which wins over
  // episode-0012.
  const draft = { content: "他解下断剑。", chapterId: "c12" };
  const { artifact, task } = await propose({ draft, reply: "没有变化。" });
  expect(artifact).toEqual(nothing);
  expect(task).toMatchObject({ candidate: { content: "他解下断剑。" }, context: { fieldVersions: {} } });
  // A call that throws ends in the same artifact as a reply that cannot be read.
  expect((await propose({ draft, reply: new Error("overloaded") })).artifact).toEqual(nothing);
  // Null rather than undefined, because undefined would bring back the helper's default draft.
  expect((await propose({ draft: null as never })).artifact).toMatchObject({ summary: "skip: no draft.initial" });
  // An abort has to come out as a rejection, not as an empty artifact.
  await expect(propose({ reply: new DOMException("stopped", "AbortError") })).rejects.toThrow("stopped");
});

it("shows what the chapter touches, and of everything else the names", async () => {
  const sent = async (project: object, text = "他解下断剑。") => {
    const { prompt = "", task } = await propose({ project, draft: { text } });
    return { length: prompt.length, tokens: estimateTextTokens(prompt), context: task.context };
  };
  // Five hundred chapters make sure that the prompt's size does not follow the length of the book.
  const novel = sampleDocument({ chapters: 500 });
  const { context, length } = await sent(novel, "薛大有把灯递了过去。");
  expect(length).toBeLessThan(30_000);
  const near = ["episode-0011", "episode-0012", "episode-0013"];
  expect(context.episodeOutlines.map(({ id }: { id: string }) => id)).toEqual(near);
  // Pacing points refer to episodes, while the emotion points checked next include a scene.
  for (const { refId } of context.pacingCurve.points) expect(near).toContain(refId);
  expect(context.emotionCurve.points.map(({ refId }: { refId: string }) => refId)).toContain("scene-0012-1");
  const planned = novel.scene_graph?.nodes.find(({ id }) => id === "scene-0012-1")?.assetRefs ?? [];
  const shown = context.assetCards.map(({ id }: { id: string }) => id);
  expect(shown).toEqual(expect.arrayContaining([...planned, "char-0049"]));
  expect(context.otherCards.character).toContain("雷长根");
  expect(context.otherCards.character).not.toContain("薛大有");
  // Cards shown in full and names listed for the rest must add up to all cards, so none is lost or
  // shown twice. Splitting relies on the "、" that joins the names.
  expect(shown.length + Object.values<string>(context.otherCards).join("、").split("、").length).toBe(
    novel.asset_cards?.length,
  );

  // Thirty touched cards with 10,000 characters each come to 300,000 characters of identity, which
  // pushes the node to its shorter cards.
  const filler = "灯".repeat(10_000);
  const cards = Array.from({ length: 40 }, (_, at) => ({
    id: `card-${at}`,
    type: "character",
    name: `第${at}号`,
    summary: "守灯人",
    basics: { aliases: [`${at}爷`], identity: filler },
  }));
  const relationship_graph = {
    nodes: cards.map(({ id }) => ({ id: `node-${id}`, assetCardId: id })),
    edges: [
      { from: "node-card-7", to: "node-card-35" },
      { from: "node-card-36", to: "node-card-35" },
    ],
  };
  // Names the cards by alias only, and just the first thirty of the forty.
  const text = Array.from({ length: 30 }, (_, at) => `${at}爷`).join("、");
  const long = await sent({ ...novel, asset_cards: cards, relationship_graph }, text);
  expect(long.tokens).toBeLessThan(50_000);
  expect(long.context.assetCards).toHaveLength(30);
  // The identity is gone but the aliases are still under basics, which shows that the second,
  // brief context was used.
  expect(long.context.assetCards[7]).toEqual({ ...cards[7], basics: { aliases: ["7爷"] } });
  // Thirty touched nodes plus card-35 at the far end of card 7's edge make 31. The edge from 36 to
  // 35 goes, as neither end is touched.
  expect(long.context.relationshipGraph).toMatchObject({ nodes: { length: 31 }, edges: [{ from: "node-card-7" }] });
});
