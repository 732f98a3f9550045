/*
 * Joins the handlers of four tool groups into one map from tool id to handler. One needs object
 * serves all groups, so its type is the intersection of theirs. Tool ids must differ, since a Map
 * keeps the last handler set under an id.
 */
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ProjectedFieldNeeds } from "../field-updates/projected-field";
import { type ArcSummaryToolNeeds, createArcSummaryTools } from "./arc-summary-tools";
import { createArcTools } from "./arc-tools";
import { createFeedbackTools, type FeedbackToolNeeds } from "./feedback-tools";
import { createPromiseTools } from "./promise-tools";

export type LedgerToolsNeeds = ProjectedFieldNeeds & ArcSummaryToolNeeds & FeedbackToolNeeds;

/** The tools on promises, arcs and feedback. */
export function createLedgerTools(needs: LedgerToolsNeeds): ToolHandlers {
  return new Map([
    ...createPromiseTools(needs),
    ...createArcTools(needs),
    ...createArcSummaryTools(needs),
    ...createFeedbackTools(needs),
  ]);
}
