/*
 * Times three steps of writing scenes in batches: ordering a selection, finding the chapters that
 * have prose, and telling the state of the world along the story. The first and third share one
 * generated graph of 9,000 scenes. The second reads a sample project on disk, which is removed
 * before the third begins.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chaptersByEpisode, type WorldPatch } from "@tessary/shared-contracts";
import { findLandedChapters, groupScenesByChapter } from "../packages/desktop-agent/src/batch-writing/scene-chapters";
import { topoSortSelected } from "../packages/desktop-agent/src/batch-writing/scene-plan";
import { walkThroughWorld } from "../packages/desktop-agent/src/impact-diagnosis/world-at-scenes";
import { makeSampleProject } from "../tests/support/sample-project";
import { largeSceneGraph } from "./large-scene-graph";
import { measure } from "./measure";

const graph = largeSceneGraph(9000);
/**
 * Selects the whole graph, the largest batch it allows.
 */
const ids = new Set(graph.nodes.map(({ id }) => id));
await measure("order a batch among 9,000 scenes", () => topoSortSelected(graph, ids), { limitMs: 50 });

const home = mkdtempSync(join(tmpdir(), "batch-bench-"));
const folder = join(home, "长夜");
mkdirSync(folder);
const { scene_graph, episode_outlines, novel } = makeSampleProject({
  folder,
  chapters: 3000,
  charactersPerChapter: 2000,
});
// A project document may lack these parts; the test narrows their types for the code below.
if (scene_graph && episode_outlines && novel) {
  const sceneIds = scene_graph.nodes.map(({ id }) => id);
  await measure(
    "find which scenes of 3,000 chapters have prose",
    () => {
      const chapterOf = chaptersByEpisode({ episode_outlines, novel });
      const { chapterMap } = groupScenesByChapter(scene_graph, sceneIds, episode_outlines, chapterOf);
      return findLandedChapters(folder, { novelChapters: novel.chapters, chapterOf }, Object.values(chapterMap));
    },
    { limitMs: 200 },
  );
}
rmSync(home, { recursive: true });

/**
 * Cards repeat after 300 and facts after 40, so a pair of both returns after 600 changes and is
 * replaced 100 times in all. Story time climbs by 0.15 a change, rounded down: changes 0 to 6 fall
 * on 0, change 7 on 1 and the last on 8,999.
 */
const patches = Array.from(
  { length: 60_000 },
  (_, at): WorldPatch => ({
    id: `p${at}`,
    sliceId: "s",
    subjectId: `card-${at % 300}`,
    path: `/fact-${at % 40}`,
    value: `事 ${at}`,
    op: "replace",
    axis: "physical",
    source: "derived",
    storyTime: Math.floor((at * 9000) / 60_000),
  }),
);
await measure(
  "tell the world at 9,000 scenes from 60,000 changes",
  () => {
    const world = walkThroughWorld(patches, (_id, state) => JSON.stringify(state));
    // The world is asked in rising story time, the order in which the patches were made too.
    // toSorted copies, so the shared graph keeps its own order.
    const inStoryTime = graph.nodes.toSorted((one, other) => one.storyTime - other.storyTime);
    for (const { storyTime, assetRefs = [] } of inStoryTime) world.describeAt(storyTime, assetRefs);
  },
  { limitMs: 1000 },
);
