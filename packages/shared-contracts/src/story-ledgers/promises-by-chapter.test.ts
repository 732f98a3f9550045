/*
 * Checks which promises are still owed after a given chapter, and in which order, from one
 * registry whose beats are spread over six episodes. A beat is placed by its own episode or by the
 * episode of its scene, and one that lies later than the chapter asked about is only planned.
 */
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import { type PromiseBeat, promiseRegistrySchema } from "./promise-records";
import { bookPlaces, promisesAfter, promisesNow } from "./promises-by-chapter";

const EPISODES = [0, 1, 2, 3, 4, 5].map((index) => ({ id: `e${index}`, index }));
const SCENES = sketchGraph({ scenes: { ahead: { episodeId: "e5" }, told: { episodeId: "e2" } } }).nodes;

/**
 * The place is spread last so that it can replace the default scene.
 */
const beat = (promiseId: string, kind: PromiseBeat["kind"], place: object) => ({
  id: `${promiseId}-${kind}`,
  promiseId,
  kind,
  sceneRef: "s",
  ...place,
});
const promise = (id: string, more: object = {}) => ({ id, title: id, summary: id, ...more });
const registry = promiseRegistrySchema.parse({
  promises: [
    promise("recent"),
    // As a ledger stores it once the payoff is planned.
    promise("old", { status: "fulfilled" }),
    promise("migrated", { status: "fulfilled", source_type: "migrated_foreshadow" }),
    promise("paid"),
    promise("late", { deadlineEpisodeId: "e2" }),
    promise("later"),
    promise("given up", { status: "abandoned" }),
  ],
  beats: [
    beat("recent", "plant", { sceneRef: "told" }),
    beat("old", "plant", { episodeId: "e0" }),
    beat("old", "payoff", { sceneRef: "ahead" }),
    beat("paid", "payoff", { episodeId: "e1" }),
    beat("late", "advance", { episodeId: "e3" }),
    beat("later", "plant", { episodeId: "e4" }),
  ],
});

test("a promise counts as paid only where the payoff is told", () => {
  const owed = (index?: number) =>
    promisesAfter(registry, bookPlaces(EPISODES, SCENES), index)
      .filter(({ isOwed }) => isOwed)
      .map(({ promise: { id } }) => id);
  // The deadline of "late" is episode 2, before 3, so it leads as overdue. "old" was last told at
  // 0 and "recent" at 2. The payoff of "old" lies at 5, so its stored fulfilment does not count
  // yet.
  expect(owed(3)).toEqual(["late", "old", "recent"]);
  expect(owed(5)).toEqual(["late", "recent", "later"]);
  expect(owed(0)).toEqual(["old"]);
  // Without an index nothing is overdue, so only the last telling sorts: 2, 3, 4.
  expect(owed()).toEqual(["recent", "late", "later"]);
});

test("the last written chapter is the present", () => {
  const written = (...ids: string[]) => ({
    episode_outlines: EPISODES,
    scene_graph: { nodes: SCENES },
    novel: { chapters: ids.map((id) => ({ id })), episode_chapters: Object.fromEntries(ids.map((id) => [id, id])) },
  });
  const statusOfOld = (...ids: string[]) =>
    promisesNow(registry, written(...ids)).find(({ promise: { id } }) => id === "old")?.status;
  // With e3 as the last chapter the payoff in episode 5 is still ahead; with e5 it has been told.
  expect([statusOfOld("e0", "e3"), statusOfOld("e5")]).toEqual(["open", "fulfilled"]);
});
