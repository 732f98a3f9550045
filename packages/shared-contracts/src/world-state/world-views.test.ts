/*
 * Checks the views that are computed from a list of world patches: the state snapshot, what
 * characters know, the gap between reader and truth, and the presence signal. Each test builds its
 * patches with `patch` and `learns`, often out of time order, and compares a view with a literal
 * result.
 */
import { expect, test } from "vitest";
import {
  buildCognitionSnapshot,
  compileCognitionForScene,
  detectPerspectiveGap,
  getCognitionAtTime,
  projectPerspective,
} from "./cognition-views";
import { buildPresenceSignal } from "./presence-signals";
import type { WorldPatch } from "./world-records";
import { buildWorldStateSnapshot } from "./world-snapshot";

/**
 * Shared by all tests, so no two patches get the same id.
 */
let count = 0;
/**
 * `rest` is spread last and so can override any default, such as `op` or `axis`. The cast admits
 * values of any shape.
 */
const patch = (subjectId: string, storyTime: number, path: string, value: unknown, rest: Partial<WorldPatch> = {}) =>
  ({
    id: `p${count++}`,
    sliceId: "s",
    op: "replace",
    axis: "physical",
    source: "derived",
    subjectId,
    storyTime,
    path,
    value,
    ...rest,
  }) as WorldPatch;
const learns = (subjectId: string, storyTime: number, path: string, value: unknown, evidenceSceneId?: string) =>
  patch(subjectId, storyTime, path, value, { axis: "cognitive", evidenceSceneId });

test("a snapshot shows the subjects that appear first on the timeline", () => {
  const patches = [
    patch("late", 5, "/hp", 1),
    patch("first", 1, "/hp", 2),
    patch("second", 3, "/gold", 3),
    patch("first", 4, "/silver/coins", 4, { op: "increment" }),
  ];
  // By time the subjects come as first (1), second (3), late (5), so a cap of 2 drops "late"
  // although it heads the list. The increment at 4 is refused: it only raises the issue count.
  expect(buildWorldStateSnapshot(patches, undefined, { subjectCap: 2 })).toEqual({
    subjects: [
      { subjectId: "first", state: { hp: 2 }, issueCount: 1 },
      { subjectId: "second", state: { gold: 3 }, issueCount: 0 },
    ],
  });
  // Time 3 itself still counts. The refused patch at 4 is now out of range, hence no issue, and
  // "second" has only gold, so narrowing to hp empties and removes it.
  expect(buildWorldStateSnapshot(patches, 3, { attrs: ["hp"] })).toEqual({
    at: 3,
    subjects: [{ subjectId: "first", state: { hp: 2 }, issueCount: 0 }],
  });
});

test("what characters have in mind at a scene is what they learnt up to it", () => {
  const patches = [
    learns("character:lin", 5, "/knows/密信", "在城隍庙"),
    learns("character:shen", 2, "/misunderstands/凶手", { objective: "甲", reader_perceived: "乙" }),
    learns("character:shen", 3, "/mood", "不安"),
    learns("character:shen", 3, "/suspects", ["不是事实"]),
    patch("character:lin", 1, "/hp", 9),
  ];
  // Lin has a patch at time 1, but on the physical axis, which tells nothing about what she knows.
  expect(Object.keys(compileCognitionForScene({ storyTime: 4 }, patches) ?? {})).toEqual(["character:shen"]);
  expect(Object.keys(compileCognitionForScene({ storyTime: 5 }, patches) ?? {})).toHaveLength(2);
  expect(compileCognitionForScene({ storyTime: 1 }, patches)).toBeUndefined();
  expect(getCognitionAtTime(patches, "character:lin")).toEqual({ knows: { 密信: "在城隍庙" } });
  // Mood and suspects yield no facts, though they are cognitive patches too.
  expect(buildCognitionSnapshot(patches)?.characters).toEqual([
    {
      characterSubjectId: "character:lin",
      facts: [{ path: "/knows/密信", status: "believes_true", value: "在城隍庙", hasReaderPerceivedLayer: false }],
    },
    {
      characterSubjectId: "character:shen",
      facts: [
        {
          path: "/misunderstands/凶手",
          status: "believes_false",
          value: { objective: "甲", reader_perceived: "乙" },
          hasReaderPerceivedLayer: true,
        },
      ],
    },
  ]);
});

test("characters without facts take up places in a cognition snapshot", () => {
  const patches = [learns("a", 1, "/mood", "喜"), learns("b", 1, "/knows/x", 1)];
  // The single place goes to "a", who has only a mood, so nothing is left to show.
  expect(buildCognitionSnapshot(patches, 1)).toBeUndefined();
  expect(buildCognitionSnapshot(patches, 2)?.characters).toHaveLength(1);
});

test("a gap opens where the reader was led to see something else", () => {
  const gapIn = (value: unknown) =>
    detectPerspectiveGap(projectPerspective({ knows: { x: value } } as never, "/knows/x"), "/knows/x");
  // The order of keys makes no difference between the layers.
  expect(gapIn({ objective: { a: 1, b: 2 }, reader_perceived: { b: 2, a: 1 } })).toBeNull();
  expect(gapIn({ reader_perceived: "乙" })).toBeNull();
  expect(gapIn("甲")).toBeNull();
  // An objective value of null still counts as present.
  expect(gapIn({ objective: null, reader_perceived: "乙" })).toEqual({
    factPath: "/knows/x",
    hasObjective: true,
    hasReaderPerceived: true,
    hasCharacterPerceived: false,
    divergences: ["objective_vs_reader"],
  });
});

test("learning something in a scene while being elsewhere is a signal", () => {
  const patches = [
    learns("shen", 9, "/knows/later", 1, "S1"),
    learns("shen", 3, "/knows/there", 1, "S2"),
    learns("shen", 2, "/knows/before", 1, "S1"),
    learns("lin", 9, "/knows/nowhere", 1, "S1"),
    patch("shen", 3, "/presence_scene", "S2"),
    patch("shen", 5, "/hp", 1),
    patch("shen", 12, "/presence_scene", "S1"),
  ];
  // At 9 the last known presence is S2, from 3; the one at 12 comes too late. The others give no
  // signal: "there" matches its scene, "before" precedes any presence, and lin has none.
  expect(buildPresenceSignal(patches)).toEqual([
    {
      characterSubjectId: "shen",
      factPath: "/knows/later",
      evidenceSceneId: "S1",
      storyTime: 9,
      presenceSceneId: "S2",
    },
  ]);
});
