/*
 * Checks the counts of other conversations and the search for paused chapter runs on hand-made
 * pieces of the store's state.
 */
import { expect, it } from "vitest";
import type { AppState } from "../../store/app-store";
import { rememberSessionProject } from "../events/session-memory";
import { otherSessionCounts, pausedChainSessions } from "./other-sessions";

it("counts each other conversation once, under what it waits for most", () => {
  const state = {
    agentSessionId: "shown",
    agentSessions: [{ id: "shown" }, { id: "running" }, { id: "asks" }, { id: "changed" }, { id: "idle" }],
    agentRunStates: { shown: { phase: "running" }, running: { phase: "running" }, asks: { phase: "running" } },
    pendingToolConfirmBySession: { asks: {} },
    pendingPatchBySession: { asks: {} },
    pendingDiffsBySession: { changed: [{}] },
    pausedReviewBySession: {},
  } as unknown as AppState;
  // The shown session runs but is left out, and the one that runs, asks and has a patch counts
  // once, as awaiting confirmation.
  expect(otherSessionCounts(state)).toEqual({ running: 1, awaiting_confirm: 1, awaiting_review: 1 });
});

it("finds the paused chapter runs of the open project alone", () => {
  // A session's project comes from this memory, not from the state. The path differs from the open
  // project's in case, slashes and ending, and must still match.
  rememberSessionProject("here", "C:\\novel\\");
  rememberSessionProject("elsewhere", "C:/other");
  const paused = { status: "paused" };
  const state = {
    agentSessionId: "shown",
    currentProject: { path: "c:/novel" },
    chainRunBySession: { shown: paused, here: paused, elsewhere: paused, unknown: paused },
  } as unknown as AppState;
  // The others drop out: one is in view, one belongs to another project, and one has no remembered
  // project.
  expect(pausedChainSessions(state)).toEqual(["here"]);
});
