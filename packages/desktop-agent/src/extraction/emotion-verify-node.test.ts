/*
 * Checks the comparison of planned and written feelings, once through the whole node and once
 * through its two exported helpers. The node tests use one character whose plan and chapter agree
 * exactly, so that a flag can only come from feelings or points of other chapters. The helper
 * tests cover how promises become payoff events and which asset cards count as characters.
 */
import { bookPlaces, type PromiseRegistry, promiseRegistrySchema } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { createEmotionVerifyNode, derivePayoffEvents, extractCharacterCards } from "./emotion-verify-node";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/**
 * Only the first value varies, so a difference between plan and chapter comes from `v` alone.
 */
const feeling = (v: number) => ({ v, a: 0, d: 0 });
const patch = (sliceId: string, v: number) => ({
  sliceId,
  storyTime: 7,
  subjectId: "card-1",
  path: "/mood",
  op: "replace",
  axis: "emotional",
  source: "derived",
  value: { vad: feeling(v) },
});
/**
 * A single planned point at 0.5, the same value that the patch of slice e1:7 carries: for chapter
 * e1 the distance is therefore 0.
 */
const curve = {
  unit: "scene",
  points: [{ refId: "s1", sceneVad: feeling(0.5), characters: [{ characterId: "card-1", vad: feeling(0.5) }] }],
};

async function verify(artifacts: object) {
  // The second slice belongs to e10, whose id begins with "e1" as well. A filter that forgot the
  // colon would let its -1 into chapter e1 and spoil the distance of 0.
  answerTools({ query_world_slice: () => ({ slices: [{ patches: [patch("e1:7", 0.5), patch("e10:7", -1)] }] }) });
  const run = { projectPath: "/长夜", artifacts } as unknown as RunSnapshot;
  return (await createEmotionVerifyNode().run({ requirement: "", run })).artifact;
}

it("compares the plan with the chapter's own feelings", async () => {
  const chapter = { emotion_curve: curve, chapter_brief_input: { episodeId: "e1" } };
  expect(await verify(chapter)).toMatchObject({ flags: [], degraded: false, chapterDtwDistance: 0 });
  // Without a brief there is no episode to filter by, so the -1 of e10 is compared too and the
  // distance becomes high.
  expect(await verify({ emotion_curve: curve })).toMatchObject({ flags: ["dtw_distance_high"] });

  // Four flat points after s1. With no outline to say which scenes are the chapter's, the whole
  // curve is judged and its calm stretch is flagged.
  const calm = [2, 3, 4, 5].map((at) => ({ refId: `s${at}`, sceneVad: feeling(0), characters: [] }));
  const book = { ...chapter, emotion_curve: { ...curve, points: [...curve.points, ...calm] } };
  expect(await verify(book)).toMatchObject({ flags: ["reader_topology_violation"] });
  // Now s1 alone is placed in e1, so the four calm points drop out and the flag with them.
  const planned = {
    episode_outlines: [{ id: "e1", index: 0 }],
    scene_graph: { nodes: curve.points.map(({ refId }) => ({ id: refId, episodeId: "e1" })) },
  };
  expect(await verify({ ...book, ...planned })).toMatchObject({ flags: [], chapterDtwDistance: 0 });
});

it("goes on whatever is missing or damaged", async () => {
  expect(await verify({})).toMatchObject({ flags: [], degraded: true });
  // The points are a list, which is all the node checks beforehand. The null inside breaks the
  // verification itself, and the thrown error must end up in the note.
  expect(await verify({ emotion_curve: { points: [null] } })).toMatchObject({
    degraded: true,
    degradationNote: expect.stringMatching(/^runEmotionVerify 内部异常：./),
  });
  // A damaged registry counts as no payoffs: the setpoint stays as it was and the rest of the
  // comparison still runs.
  const registry = { promises: [null], beats: [] };
  expect(await verify({ emotion_curve: curve, promise_registry: registry })).toMatchObject({
    adjustedSetpoints: [{ adjusted: false }],
  });
});

it("counts what was paid and what is overdue", () => {
  const promise = (id: string, more: object = {}) => ({ id, title: id, summary: id, ...more });
  const due = (deadlineEpisodeId: string, more: object = {}) =>
    promise(deadlineEpisodeId, { deadlineEpisodeId, ...more });
  // The one beat pays the promise with the id "paid". Promises with other ids have no beat at all.
  const registryOf = (promises: object[]): PromiseRegistry =>
    promiseRegistrySchema.parse({
      promises,
      beats: [{ id: "b", promiseId: "paid", sceneRef: "s", kind: "payoff", episodeId: "e1" }],
    });
  const places = bookPlaces([1, 2, 3].map((index) => ({ id: `e${index}`, index })));
  const eventsOf = (given: object, episode?: string) => derivePayoffEvents(registryOf([given]), episode, places);
  const late = [{ fulfilled: false }];
  expect(eventsOf(promise("paid"), "e2")).toEqual([{ fulfilled: true }]);
  expect(eventsOf(due("e1"), "e2")).toEqual(late);
  // A stored status "fulfilled" without a payoff beat does not count as paid: the beats decide, so
  // the promise is still late.
  expect(eventsOf(due("e1", { status: "fulfilled" }), "e2")).toEqual(late);
  // None of these is late at e2: due in this very episode, due later, due in an episode the book
  // does not have, abandoned, or without a deadline.
  for (const given of [due("e2"), due("e3"), due("lost"), due("e1", { status: "abandoned" }), promise("e1")]) {
    expect(eventsOf(given, "e2")).toEqual([]);
  }
  // Without a current episode nothing can be called overdue, even with the earliest deadline.
  expect(eventsOf(due("e1"))).toEqual([]);
});

it("takes the characters among the cards", () => {
  // A personality that is a list is dropped and its card b kept. The prop and the character
  // without an id disappear.
  const cards = [
    { id: "a", type: "character", personality: { emotionElasticity: 0.2 } },
    { id: "b", type: "character", personality: ["冷"] },
    { id: "c", type: "prop" },
    { type: "character" },
  ];
  expect(extractCharacterCards(cards)).toEqual([{ id: "a", personality: { emotionElasticity: 0.2 } }, { id: "b" }]);
});
