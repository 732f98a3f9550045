/*
 * Times the calculations behind the structure page, without drawing anything: the layout of scenes
 * on lines, the order of their chips and the packing of chips in a lane. Each gets 9,000 scenes,
 * at first spread over the lines of the generated graph and then crowded onto a single one. The
 * last case feeds the results of the first two functions into the packing.
 */
import { deriveChipLayout, deriveWorkbenchLayout } from "../apps/desktop/renderer/store/scene-graph/workbench-layout";
import { chapterChips, chipLanes } from "../apps/desktop/renderer/structure/workbench/chip-lanes";
import { packLaneChips } from "../apps/desktop/renderer/structure/workbench/pack-lane";
import { largeSceneGraph } from "./large-scene-graph";
import { measure } from "./measure";

const graph = largeSceneGraph(9000);
const episodes = Array.from({ length: 512 }, (_, index) => ({ id: `ep-${index}`, index, title: `第 ${index + 1} 章` }));
const touchEverything = () => graph.nodes.flatMap((scene) => scene.lineTags).length + graph.edges.length;

// Scenes of later chapters have no column, so most of them wait in the last one.
await measure("lay out 9,000 scenes on 40 lines", () => deriveWorkbenchLayout(graph, episodes), {
  limitMs: 50,
  baseline: touchEverything,
});

await measure("put their chips in reading order", () => deriveChipLayout(graph, episodes), {
  limitMs: 50,
  baseline: touchEverything,
});

/**
 * The crowded case: all scenes share one line, and the layout below gets no episodes at all.
 */
const oneLine = { ...graph, nodes: graph.nodes.map((scene) => ({ ...scene, lineTags: ["line-39"] })) };
await measure("lay out 9,000 scenes that wait on one line", () => deriveWorkbenchLayout(oneLine, []), {
  limitMs: 50,
  baseline: touchEverything,
});

/**
 * Spreads the scenes over all 512 episodes in turn, 17 or 18 to each.
 */
const woven = { ...oneLine, nodes: oneLine.nodes.map((scene, at) => ({ ...scene, episodeId: `ep-${at % 512}` })) };
/**
 * Only the packing is to be timed, so its input is prepared here. A chip without a title gets an
 * empty one.
 */
const chips = chipLanes(deriveWorkbenchLayout(woven, episodes).rows, deriveChipLayout(woven, episodes))
  .flatMap(chapterChips)
  .map((chip) => ({ ...chip, title: chip.title ?? "" }));
await measure("pack 9,000 chips on one line", () => packLaneChips(chips), { limitMs: 50, baseline: touchEverything });
