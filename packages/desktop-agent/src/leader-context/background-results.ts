/*
 * Picks the finished background tasks that the leader should be reminded of, oldest first, and
 * shortens them to a few entries beside the full count.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { getBgTaskRegistry } from "../background-tasks/task-registry";
import { logger } from "../runs/logger";
import type { BgPendingResults } from "./session-state";

const BG_PENDING_RESULTS_TOP = 3;

/** Finished tasks whose results the leader has still to fetch. Null when there are none. */
export function loadBgPendingResultsForLeader(parentSessionId: string): BgPendingResults | null {
  try {
    // Filtering makes a new array, so the sort leaves the registry's own list alone.
    const waiting = getBgTaskRegistry()
      .listByParent(parentSessionId)
      .filter(({ status, notify, claimed }) => status === "completed" && notify === "toast" && !claimed)
      .sort((one, other) => one.updatedAt - other.updatedAt);
    if (waiting.length === 0) return null;
    const top = waiting
      .slice(0, BG_PENDING_RESULTS_TOP)
      .map(({ taskId, role, childSessionId, promptDigest: digest, updatedAt: completedAt }) => {
        return { taskId, role, childSessionId, digest, completedAt };
      });
    // With five tasks waiting, `top` holds three and `total` is 5.
    return { top, total: waiting.length };
  } catch (error) {
    // A failed read costs only this block and looks like no results to the caller.
    logger.warn({ err: errorMessage(error) }, "loadBgPendingResultsForLeader: registry read failed → segment omitted");
    return null;
  }
}
