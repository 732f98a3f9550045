/*
 * Times the pure world-state functions of the shared contracts on generated histories of 100,000
 * patches, and the chapter summary on a large promise registry. Inputs are built once, outside the
 * timed functions, and shared by the measurements that follow. The baselines clone the same input,
 * so a result can be set against the plain cost of walking that much data.
 */
import {
  applyPatches,
  assembleChapterStateSummary,
  bookPlaces,
  buildCognitionSnapshot,
  buildPresenceSignal,
  buildWorldStateSnapshot,
  compileCognitionForScene,
  promiseRegistrySchema,
  promisesAfter,
  type WorldPatch,
} from "@tessary/shared-contracts";
import { measure } from "./measure";

/**
 * The given change is spread last, so it can replace any default, as the character patches do with
 * subjectId and axis. Every tenth patch is an amendment.
 */
const patchAt = (at: number, change: Pick<WorldPatch, "path" | "op" | "value"> & Partial<WorldPatch>): WorldPatch => ({
  id: `p${at}`,
  sliceId: `e${at % 3_000}`,
  subjectId: "item:ledger",
  axis: "physical",
  source: at % 10 === 0 ? "amendment" : "derived",
  storyTime: at,
  ...change,
});
const touchAll = (patches: WorldPatch[]) => () => structuredClone(patches);

const many = Array.from({ length: 100_000 }, (_, at) => at);
/**
 * The list must exist before anything is appended, so patch 0 sets it empty and the additions take
 * story times 1 to 100,000.
 */
const entries = [
  patchAt(0, { path: "/names", op: "replace", value: [] }),
  ...many.map((at) => patchAt(at + 1, { path: "/names", op: "append", value: { name: `客人${at}`, seat: at } })),
];
await measure(
  "fold 100,000 additions to one collection",
  () => applyPatches({}, entries, { kindResolver: () => "collection" }),
  { limitMs: 1000, baseline: touchAll(entries) },
);

const changes = many.map((at) => patchAt(at, { path: `/hall/${at % 500}/hp`, op: "replace", value: at }));
await measure("fold 100,000 changes of 500 members", () => applyPatches({}, changes), {
  limitMs: 1000,
  baseline: touchAll(changes),
});

/**
 * Odd patches use the subject of the even one before them: 2,000 and 2,001 both go to character:0.
 * That leaves 1,000 characters with even numbers, each with 50 places and 50 facts.
 */
const lives = many.map((at) => {
  const subjectId = `character:${at % 2_000}`;
  return at % 2 === 0
    ? patchAt(at, { subjectId, path: "/presence_scene", op: "replace", value: `s${at % 7}` })
    : patchAt(at, {
        subjectId: `character:${(at - 1) % 2_000}`,
        axis: "cognitive",
        path: `/knows/f${at}`,
        op: "replace",
        value: "真相",
        evidenceSceneId: `s${at % 5}`,
      });
});
const plain = { baseline: touchAll(lives) };
await measure(
  "snapshot of 1,000 characters",
  () => buildWorldStateSnapshot(lives, 90_000, { subjectCap: 1_000 }),
  plain,
);
await measure(
  "what 1,000 characters know at a scene",
  () => compileCognitionForScene({ storyTime: 90_000 }, lives),
  plain,
);
await measure("the facts of 1,000 characters", () => buildCognitionSnapshot(lives, 1_000), plain);
await measure("who learnt what while being elsewhere", () => buildPresenceSignal(lives), plain);

const registry = promiseRegistrySchema.parse({
  promises: Array.from({ length: 5_000 }, (_, at) => ({ id: `p${at}`, title: `伏笔${at}`, summary: "欠读者的答案" })),
  beats: Array.from({ length: 50_000 }, (_, at) => ({
    id: `b${at}`,
    promiseId: `p${at % 5_000}`,
    sceneRef: `s${at}`,
    kind: "advance",
  })),
});
const { beats } = registry;
// Deriving the promises is inside the timed function, so its cost counts too.
await measure(
  "chapter summary over 5,000 promises with 50,000 beats",
  () =>
    assembleChapterStateSummary({
      episodeId: "e9",
      episodeIndex: 9,
      storyTimeStart: 0,
      storyTimeEnd: 9,
      subjects: [],
      chapterPatches: [],
      promises: promisesAfter(registry, bookPlaces([])),
      beatsBefore: beats.slice(0, 40_000),
      chapterBeats: beats.slice(40_000),
      beatsNextEpisode: beats.slice(0, 5_000),
      nextEpisodeId: "e10",
    }),
  { limitMs: 200, baseline: () => structuredClone(beats) },
);
