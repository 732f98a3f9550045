/*
 * Checks two pure functions on small inputs: which paused runs nobody can answer any more, and
 * which session a refusal names as the holder.
 */
import { expect, it } from "vitest";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { discardedLegacyPause, parseChainRunActiveHolder } from "./paused-run";

const RUN: RunSnapshot = {
  runId: "r2",
  status: "paused",
  currentNodeId: "route-agent",
  projectPath: "/novel",
  completedNodes: [],
  pendingNodes: [],
  artifacts: {},
  errors: [],
};
/**
 * The acceptance counts as the run's own only if its id equals that of RUN: "r2" does, "r1" comes
 * from another run.
 */
const acceptedIn = (runId: string) => ({ artifacts: { chapter_accept: { runId } } });

it.each<[string, Partial<RunSnapshot>, string | undefined]>([
  ["a draft", { currentNodeId: "draft-writer-agent" }, "draft"],
  [
    "research that waits for an answer",
    { currentNodeId: "draft-writer-agent", artifacts: { research_brief: { suspended: {} } } },
    undefined,
  ],
  ["a verdict on an accepted text", acceptedIn("r2"), "verdict"],
  ["an adjudication of it", { ...acceptedIn("r2"), escalatePause: true }, undefined],
  ["the last word on a text that another run had escalated", acceptedIn("r1"), undefined],
  ["the last word on a text", {}, undefined],
  ["a run at work", { ...acceptedIn("r2"), status: "running" }, undefined],
])("knows whether anybody could still answer at %s", (_pause, run, stage) => {
  // The spread is shallow: artifacts given by a case replace the empty ones whole.
  expect(discardedLegacyPause({ ...RUN, ...run })).toBe(stage);
});

it("reads the holder of a project out of a refusal", () => {
  expect(parseChainRunActiveHolder(["x", "chain_run_active|heldBy=s1"])).toBe("s1");
  // The first refusal decides. Without a holder's name in it, the later one naming "s1" is not
  // consulted.
  for (const refusal of ["chain_run_active", "chain_run_active|heldBy="])
    expect(parseChainRunActiveHolder([refusal, "chain_run_active|heldBy=s1"])).toBeUndefined();
});
