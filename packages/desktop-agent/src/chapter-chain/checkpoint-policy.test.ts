/*
 * Checks in one table at which stages a run stops, for each permission mode and for what the run
 * holds so far. Each row expects four texts in the order auto, suggest, readonly, yolo, with the
 * stages joined by commas and an empty text where the run never stops.
 */
import { expect, it } from "vitest";
import type { CheckpointStage, RunSnapshot } from "../contracts/chapter-chain";
import { decideCheckpointPause, deriveCheckpointPolicy } from "./checkpoint-policy";

const STAGES: CheckpointStage[] = ["brief", "draft", "revision-guard", "final"];

/** The stages at which a run stops, by permission mode; "yolo" is none. */
function stagesOfPause(artifacts: Record<string, unknown>) {
  const run = { artifacts } as RunSnapshot;
  return ["auto", "suggest", "readonly", "yolo"].map((mode) =>
    STAGES.filter((stage) => decideCheckpointPause(stage, run, deriveCheckpointPolicy(mode)).action === "pause").join(),
  );
}

// "yolo" has no policy, yet it is not the same as "auto": only "auto-trust" lets a soft violation
// pass, so a run without a policy stops there. Suspended research stops the draft in all four
// modes.
it.each([
  ["all goes well", {}, ["", "final", "brief,final", ""]],
  [
    "the revision touched what the author had locked",
    { revision_guard: { verdict: "soft-violation" } },
    ["", "revision-guard,final", "brief,revision-guard,final", "revision-guard"],
  ],
  ["the revision is clean", { revision_guard: { verdict: "clean" } }, ["", "final", "brief,final", ""]],
  [
    "the research waits for an answer",
    { research_brief: { suspended: { kind: "verify_exhausted" } } },
    ["draft", "draft,final", "brief,draft,final", "draft"],
  ],
])("stops where the mode says when %s", (_, artifacts, expected) => {
  expect(stagesOfPause(artifacts)).toEqual(expected);
});
