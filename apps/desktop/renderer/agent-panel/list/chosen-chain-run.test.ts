/*
 * Checks whose chapter run a conversation shows when it may have one of its own and the open
 * project is anchored to another conversation. The rows give both statuses and the session whose
 * run must come back, undefined meaning none.
 */
import { expect, it } from "vitest";
import type { ChainRunState } from "../records";
import { chosenChainRun } from "./chosen-chain-run";

it.each([
  ["its own run, also once that has stopped", "error", "running", "own"],
  ["a run that works elsewhere in the project", undefined, "running", "other"],
  ["one that waits there", "completed", "paused", "other"],
  ["nothing of one that has stopped there", undefined, "aborted", undefined],
] as const)("shows in a conversation %s", (_what, own, other, shown) => {
  const run = (sessionId: string, status: ChainRunState["status"]) => ({ sessionId, status }) as ChainRunState;
  const chosen = chosenChainRun({
    agentSessionId: "own",
    currentProject: { path: "/长夜", name: "长夜", type: "novel" },
    chainRunAnchorByProject: { "/长夜": "other" },
    chainRunBySession: { ...(own && { own: run("own", own) }), other: run("other", other) },
  });
  expect(chosen?.sessionId).toBe(shown);
});
