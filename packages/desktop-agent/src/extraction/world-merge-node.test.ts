/*
 * Checks how the extractions of single axes become dated slices of one chapter, and which slices
 * the merge node then writes, reports or empties. The node tests go through `merge`, which lays
 * extractions and two scenes into a run, executes the node and collects the requests that its
 * writer accepted. Tests that get as far as looking up earlier slices must set up `answerTools`
 * first, since the node asks for them once all axes are read and all writes have succeeded.
 * Merging and the dating of chapters are also tested directly, without the node.
 */
import { sceneGraphSchema, type WorldPatchAxis } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import { chapterStoryTimes } from "../chapter-chain/chapter-story-times";
import type { RunSnapshot, WorldEventsRequest } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { type AxisExtraction, failedExtraction } from "./axis-extraction";
import { type ExtractionsByAxis, mergeWorldEvents } from "./merge-world-events";
import { createWorldMergeNode } from "./world-merge-node";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * One patch on `character:lin`, with the axis as its path, so no two axes touch the same value.
 * `more` is spread last and replaces whole fields, not single entries of them.
 */
const extraction = (axis: WorldPatchAxis, storyTime: number, more: Partial<AxisExtraction> = {}): AxisExtraction => ({
  storyTime,
  title: "",
  subjects: [{ id: "character:lin", type: "character" }],
  patches: [{ subjectId: "character:lin", path: `/${axis}`, op: "replace", value: 1, axis }],
  ...more,
});
/**
 * Physical stands at 13 and the others at 12, so this merges into two slices. The one at 12 gets
 * three patches, from cognitive, emotional and relational, because factional brings none; the one
 * at 13 gets one.
 */
const chapter: ExtractionsByAxis = {
  physical: extraction("physical", 13, { title: "渡口" }),
  cognitive: extraction("cognitive", 12),
  emotional: extraction("emotional", 12, { subjects: [{ id: "character:lin", type: "entity", name: "林风" }] }),
  relational: extraction("relational", 12, { title: "密信" }),
  factional: extraction("factional", 12, { patches: [] }),
};

/**
 * Runs the node on a chapter whose scenes lie at 12 and 13, the range that story times are held
 * to. `failing` is the id of a slice whose write throws; it never reaches `written`.
 */
async function merge(perAxis: ExtractionsByAxis, episodeId = "ep1-13", failing = "") {
  const written: WorldEventsRequest[] = [];
  const nodes = [12, 13].map((storyTime) => ({ storyTime, episodeId }));
  const artifacts: Record<string, unknown> = { chapter_brief_input: { episodeId }, scene_graph: { nodes } };
  // Spelled out here, while the node reads through `axisExtractionKey`: a change to that key makes
  // these tests fail.
  for (const [axis, found] of Object.entries(perAxis)) artifacts[`world_events.${axis}`] = found;
  const node = createWorldMergeNode({
    async writeWorldEvents(request) {
      if (request.slice.id === failing) throw new Error("disk full");
      written.push(request);
    },
  });
  // The artifacts hold no route decision, so the node does not call `degrade_episode_mentions`.
  const run = { projectPath: "/长夜", artifacts } as unknown as RunSnapshot;
  const { stateKey, artifact } = await node.run({ requirement: "", run });
  expect(stateKey).toBe("world_state.events");
  return { artifact, written };
}

it("joins what the axes tell of one story time, and names whom they only refer to", () => {
  const patches = [
    {
      subjectId: "character:lin",
      path: "/信",
      op: "replace" as const,
      axis: "cognitive" as const,
      value: { holder: ["subject://sword", "subject://character:lin"], note: "见 subject://sword", "subject://key": 1 },
      evidenceSceneId: "s2",
      grounding: "信在剑柄里",
    },
  ];
  // Physical comes first in the input but is dated 13; the slices are expected in the order of
  // story time.
  const [early, late, ...others] = mergeWorldEvents(
    { ...chapter, cognitive: extraction("cognitive", 12, { patches }) },
    "ep1-13",
    { min: 12, max: 13 },
  );
  expect(others).toEqual([]);
  expect(late).toMatchObject({ sliceId: "ep1-13:13", title: "渡口", storyTime: 13 });
  expect(early).toMatchObject({ sliceId: "ep1-13:12", title: "密信", episodeId: "ep1-13" });
  expect(early?.patches.map(({ axis }) => axis)).toEqual(["cognitive", "emotional", "relational"]);
  // `toEqual` treats an undefined property like a missing one, so this asks that `grounding` is
  // gone and the rest of the patch unchanged.
  expect(early?.patches[0]).toEqual({ ...patches[0], grounding: undefined });
  // The axes disagree on lin: the type stays "character" although emotional says "entity", and the
  // name that only emotional knows is kept.
  expect(early?.subjects).toEqual([
    { id: "character:lin", type: "character", name: "林风", firstSeenStoryTime: 12 },
    { id: "sword", type: "entity", firstSeenStoryTime: 12 },
  ]);
  const unnamed = { physical: extraction("physical", 5) };
  expect(mergeWorldEvents(unnamed, "ep1", { min: 0, max: 9 })[0]?.title).toBe("storyTime 5");
});

it("keeps a misdated chapter within its scenes, and remembers what the model said", async () => {
  // Both writes succeed and no axis failed, so the node does look for earlier slices and needs an
  // answer.
  answerTools({ query_world_slice: () => ({ slices: [] }) });
  const { artifact, written } = await merge({ ...chapter, physical: extraction("physical", 9999) });
  // 9999 is pulled back to 13, the latest scene, while the time the model gave survives in
  // `saidTimes`.
  expect(written.map(({ slice }) => slice.storyTime)).toEqual([12, 13]);
  expect(artifact).toMatchObject({ writes: [{ sliceId: "ep1-13:12" }, { sliceId: "ep1-13:13", saidTimes: [9999] }] });
});

it("dates a chapter without scenes after the nearest one before it that has some", () => {
  const outlines = [0, 1, 2, 3].map((index) => ({ id: `e${index}`, index }));
  const scene = (id: string, episodeId: string, storyTime: number) => ({
    id,
    episodeId,
    storyTime,
    presentationOrder: { chapter: 0, pos: 0 },
  });
  // The scenes of e1 are out of order, 7 before 4, so its range must come from comparing them. e2
  // has none and takes e1's latest time, 7, for both ends; the 20 of e3 lies after it and does not
  // count.
  const graph = sceneGraphSchema.parse({ nodes: [scene("a", "e1", 7), scene("b", "e1", 4), scene("c", "e3", 20)] });
  const timeOf = (episodeId: string) => chapterStoryTimes(graph, outlines, episodeId);
  expect(timeOf("e1")).toEqual({ min: 4, max: 7 });
  expect(timeOf("e2")).toEqual({ min: 7, max: 7 });
  // Nothing precedes e0, and "unplanned" is not in the outlines; both fall back to 0.
  expect([timeOf("e0"), timeOf("unplanned")]).toEqual(Array(2).fill({ min: 0, max: 0 }));
});

it("goes on after a slice that could not be written, and tells of it", async () => {
  const calls = answerTools({ query_world_slice: () => ({ slices: [] }) });
  const { artifact, written } = await merge(chapter, "ep1-13", "ep1-13:12");
  expect(written.map(({ slice }) => slice)).toEqual([
    { id: "ep1-13:13", episodeId: "ep1-13", storyTime: 13, title: "渡口" },
  ]);
  // `writes` and the totals tell what was merged, 3 + 1 patches, including the slice whose write
  // failed. Only `writeErrors` shows that it is not stored. All four patches change lin, hence one
  // subject.
  expect(artifact).toEqual({
    writes: [
      { sliceId: "ep1-13:12", storyTime: 12, title: "密信", patchCount: 3, subjectCount: 1 },
      { sliceId: "ep1-13:13", storyTime: 13, title: "渡口", patchCount: 1, subjectCount: 1 },
    ],
    totalPatches: 4,
    totalSubjects: 1,
    writeErrors: [{ sliceId: "ep1-13:12", error: "disk full" }],
  });
  // After a failed write, earlier slices are not even looked up: emptying them could remove facts
  // whose replacement was not stored.
  expect(calls).toEqual([]);
});

it("writes nothing for a chapter without an episode", async () => {
  const { artifact, written } = await merge(chapter, "");
  expect(written).toEqual([]);
  expect(artifact).toEqual({ writes: [], totalPatches: 0, totalSubjects: 0, writeErrors: [] });
});

it("takes back what an earlier reading found at other story times, once the new one is whole", async () => {
  const slice = (id: string, source = "derived") => ({ id, storyTime: 7, title: "旧场", patches: [{ source }] });
  // Only `ep1-13:7` may be emptied. The others are, in turn, a slice just written again, one
  // holding only an amendment, one already without patches, one whose suffix is no number, and one
  // of another episode whose id begins alike.
  const slices = [
    slice("ep1-13:12"),
    slice("ep1-13:7"),
    slice("ep1-13:8", "amendment"),
    { ...slice("ep1-13:9"), patches: [] },
    slice("ep1-13:note"),
    slice("ep1-1:7"),
  ];
  const calls = answerTools({ query_world_slice: () => ({ slices }) });
  const { artifact, written } = await merge(chapter);
  expect(calls).toEqual([{ id: "query_world_slice", parameters: { episodeId: "ep1-13", withPatches: true } }]);
  // The first two requests are the new slices at 12 and 13. The old one follows with its title and
  // time kept but no patches, which takes its facts back.
  expect(written.slice(2)).toEqual([
    { slice: { id: "ep1-13:7", episodeId: "ep1-13", storyTime: 7, title: "旧场" }, patches: [], subjects: [] },
  ]);
  expect(artifact).toMatchObject({ writes: [{ sliceId: "ep1-13:12" }, { sliceId: "ep1-13:13" }], writeErrors: [] });

  // Factional had no patches anyway, so both slices are written as before. The unread axis alone
  // keeps the node from emptying `ep1-13:7`, and two requests remain.
  const failed = await merge({ ...chapter, factional: failedExtraction(12) });
  expect(failed.artifact).toMatchObject({ failedAxes: ["factional"], writeErrors: [] });
  expect(failed.written).toHaveLength(2);
  const { written: unnamed } = await merge({ ...chapter, cognitive: failedExtraction(12) });
  expect(unnamed[0]?.slice.title).toBe("密信");

  // A failure while emptying is reported in the same list as one while writing.
  expect((await merge(chapter, "ep1-13", "ep1-13:7")).artifact).toMatchObject({
    writeErrors: [{ sliceId: "ep1-13:7", error: "disk full" }],
  });
});
