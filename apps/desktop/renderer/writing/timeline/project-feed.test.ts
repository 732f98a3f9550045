/*
 * Checks how a flat list of entries becomes the three blocks of the feed and the figures drawn
 * from them. The builders make finished entries in the order of the run, and lapsOf reduces the
 * feed to one array per lap: whether it is closed, then its node ids.
 */
import { CHAIN_NODE_ORDER, type ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { projectTimelineFeed, projectTimelineFeedMeta } from "./project-feed";

let at = 100;
const worked = (nodeId: string, summary?: ChainNodeArtifactSummary): ChainTimelineEntry => ({
  nodeId,
  seq: -1,
  status: "done",
  tools: [],
  reasoning: [],
  at: at++,
  ...(summary && { summary }),
});
const routed = (decision: string) => worked("route-agent", { kind: "route-decision", decision, reason: "" });
const lapsOf = (entries: ChainTimelineEntry[]) =>
  projectTimelineFeed(entries).flatMap((block) =>
    block.kind === "loop" ? block.laps.map((lap) => [lap.closed, ...lap.entries.map(({ nodeId }) => nodeId)]) : [],
  );

it("knows every node of a run, in running order", () => {
  const pending = projectTimelineFeed([]).map(({ pendingNodeIds }) => pendingNodeIds);
  // Holds only if each id has a catalog row and the ids of a segment stand together, plan first,
  // then loop, then extract.
  expect(pending.flat()).toEqual(CHAIN_NODE_ORDER);
  expect(pending.map(({ length }) => length)).toEqual([2, 7, 14]);
  expect(projectTimelineFeedMeta([])).toEqual({
    startedAt: null,
    activeSegment: null,
    currentLap: null,
    completedLaps: 0,
  });
});

it("ends a lap with each route decision, also with one that overrides another", () => {
  // A route-agent entry without a route decision stays in its lap and does not end it.
  const undecided = worked("route-agent", { kind: "line", line: "失败" });
  const entries = [
    ...[worked("tuner-node"), worked("brief-compiler-node"), worked("draft-writer-agent"), worked("new-agent")],
    ...[undecided, routed("auto_revise"), routed("escalate_user"), worked("draft-writer-agent")],
  ];
  expect(lapsOf(entries)).toEqual([
    [true, "draft-writer-agent", "new-agent", "route-agent", "route-agent"],
    [true, "route-agent"],
    [false, "draft-writer-agent"],
  ]);
  const [plan, loop] = projectTimelineFeed(entries);
  // tuner-node is unknown and comes first, so it falls to plan, where the walk starts; new-agent
  // follows the writer and falls to loop.
  expect(plan).toMatchObject({ entries: entries.slice(0, 2), pendingNodeIds: ["brief-reviewer-node"] });
  // Only the last lap counts for what is pending, and it holds just the writer: route-agent is due
  // again.
  expect(loop?.pendingNodeIds).toContain("route-agent");
  expect(loop?.pendingNodeIds).not.toContain("draft-writer-agent");

  const meta = { startedAt: entries[0]?.at, activeSegment: "loop", currentLap: 3, completedLaps: 2 };
  expect(projectTimelineFeedMeta(entries)).toEqual(meta);
  // The late brief-compiler-node goes to the plan block, yet extract stays active as the last
  // block with entries.
  const extracted = [...entries, worked("world-merge-node"), worked("brief-compiler-node")];
  expect(projectTimelineFeedMeta(extracted)).toEqual({ ...meta, activeSegment: "extract" });
});
