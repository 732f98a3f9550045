/*
 * Times two calculations over a long story's ledgers: adding a chapter's beats to a large registry
 * of promises, and finding arcs that have stalled. The input is generated in memory, and each
 * baseline is one plain pass over the same beats.
 */
import { applyPromiseActions, detectArcStagnation, promiseRegistrySchema } from "@tessary/shared-contracts";
import { measure } from "./measure";

/**
 * Ten beats fall to each promise: beats 3, 5,003, 10,003 and so on belong to p3. Every seventh
 * beat is a payoff.
 */
const registry = promiseRegistrySchema.parse({
  promises: Array.from({ length: 5_000 }, (_, at) => ({ id: `p${at}`, title: `伏笔${at}`, summary: "欠读者的答案" })),
  beats: Array.from({ length: 50_000 }, (_, at) => ({
    id: `b${at}`,
    promiseId: `p${at % 5_000}`,
    sceneRef: `s${at}`,
    kind: at % 7 === 0 ? "payoff" : "advance",
  })),
});
const chapterBeats = Array.from({ length: 20 }, (_, at) => ({
  type: "add_beat" as const,
  beat: { promiseId: `p${at}`, sceneRef: "s-new", kind: "payoff" as const },
}));

await measure(
  "a chapter's 20 beats among 5,000 promises and 50,000 beats",
  () => applyPromiseActions(registry, chapterBeats),
  { limitMs: 50, baseline: () => registry.beats.filter((beat) => beat.kind === "payoff") },
);

/**
 * Each arc gets ten beats in just two episodes: line-7 has five in episode 7 and five in 1507. The
 * 3,100 passed below lies beyond the last episode, 2,999.
 */
const arcBeats = Array.from({ length: 15_000 }, (_, at) => ({
  id: `a${at}`,
  episodeId: `e${at % 3_000}`,
  episodeIndex: at % 3_000,
  arcRef: `line-${at % 1_500}`,
  arcKind: "line" as const,
  action: "advance" as const,
}));

await measure("stalled among 1,500 arcs with 15,000 beats", () => detectArcStagnation(arcBeats, 3_100), {
  limitMs: 50,
  baseline: () => arcBeats.filter((beat) => beat.episodeIndex > 2_000),
});
