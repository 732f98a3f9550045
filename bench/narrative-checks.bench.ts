/*
 * Times four checks over a very large book: finding card names in a chapter, comparing two
 * emotional courses, and collecting open threads from promises and from story lines. All input is
 * made up beforehand from one seeded generator or from plain counters, so every run measures the
 * same data. The two registries pass through their schemas first, outside the timed part.
 */
import {
  bookPlaces,
  buildCoarseScan,
  collectLineCandidates,
  collectPromiseCandidates,
  dtwDistance,
  promiseRegistrySchema,
  sceneGraphSchema,
} from "@tessary/shared-contracts";
import { measure } from "./measure";

/**
 * The products stay near 10^14 at most, which a number holds exactly, so the sequence is the same
 * on any machine. From 7 the first state is 337,897, and `next(3_000)` then gives 1,897.
 */
let seed = 7;
const next = (below: number) => {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % below;
};
const listOf = <Item>(length: number, item: (at: number) => Item) => Array.from({ length }, (_, at) => item(at));
const characters = (count: number) => listOf(count, () => String.fromCharCode(0x4e00 + next(3_000))).join("");

// A few surnames for everybody, as in a real cast.
const surnames = listOf(20, () => characters(1));
const cards = listOf(500, (at) => {
  const surname = surnames[at % surnames.length] ?? "";
  return { entryId: `card-${at}`, name: surname + characters(2), aliases: [`小${surname}`, characters(2)] };
});
/**
 * Names have three characters and are cut to two or three, so some mentions are whole and others
 * lack the last character. Each piece is 10 or 11 long, so 5,000 of them always fill the 50,000.
 */
const chapter = listOf(5_000, () => characters(8) + (cards[next(cards.length)]?.name.slice(0, 2 + next(2)) ?? ""))
  .join("")
  .slice(0, 50_000);
await measure("names of 500 cards in a chapter of 50,000 characters", () => buildCoarseScan(chapter, cards), {
  limitMs: 100,
  baseline: () => [...chapter].length,
});

/**
 * Draws from 0 to 199 become values from -1 to 0.99 in steps of 0.01.
 */
const course = () => listOf(3_000, () => ({ v: next(200) / 100 - 1, a: next(200) / 100 - 1, d: next(200) / 100 - 1 }));
const [planned, felt] = [course(), course()];
await measure("distance of two courses of 3,000 feelings", () => dtwDistance(planned, felt), { limitMs: 500 });

/**
 * Beat 5,000 belongs to `p0` again, so every promise gets ten beats.
 */
const registry = promiseRegistrySchema.parse({
  promises: listOf(5_000, (at) => ({ id: `p${at}`, title: `伏笔${at}`, summary: "欠读者的答案" })),
  beats: listOf(50_000, (at) => ({ id: `b${at}`, promiseId: `p${at % 5_000}`, sceneRef: `s${at}`, kind: "advance" })),
});
await measure(
  "threads of 5,000 promises with 50,000 beats",
  () => collectPromiseCandidates(registry, "e1", bookPlaces([{ id: "e1", index: 1 }])),
  { limitMs: 200, baseline: () => structuredClone(registry.beats) },
);

/**
 * Every line gets 50 scenes, spread over three episodes: scenes 0, 1,000 and 2,000 of `l0` lie in
 * `e0`, `e1000` and `e2000`, and scene 3,000 is back in `e0`.
 */
const graph = sceneGraphSchema.parse({
  lines: listOf(1_000, (at) => ({ id: `l${at}`, name: `线${at}` })),
  nodes: listOf(50_000, (at) => ({
    id: `s${at}`,
    episodeId: `e${at % 3_000}`,
    lineTags: [`l${at % 1_000}`],
    storyTime: at,
    presentationOrder: { chapter: at % 3_000, pos: 0 },
  })),
});
/**
 * Leaves out `e2000` to `e2999`, so each line has two of its three episodes in this list and one
 * outside it.
 */
const written = listOf(2_000, (at) => `e${at}`);
await measure("threads of 1,000 lines with 50,000 scenes", () => collectLineCandidates(graph, written), {
  limitMs: 200,
  baseline: () => structuredClone(graph.nodes),
});
