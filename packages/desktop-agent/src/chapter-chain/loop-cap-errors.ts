import { BRIEF_REVIEWER_CONTRACT } from "./brief-review";
import { ROUTE_CONTRACT } from "./route";

// The engine writes such a line when a loop has used up its laps, or turns without an effect.

/** The self-review of the text. */
export const isAuditLoopCapError = (error: string): boolean => isLoopCapError(error, ROUTE_CONTRACT.nodeId);

/** The plan and its review. */
export const isPlanLoopCapError = (error: string): boolean => isLoopCapError(error, BRIEF_REVIEWER_CONTRACT.nodeId);

function isLoopCapError(error: string, lastNode: string): boolean {
  return error.includes("loop cap") && error.includes(`"${lastNode}"`);
}
