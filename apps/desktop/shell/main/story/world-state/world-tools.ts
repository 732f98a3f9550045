/*
 * Gathers the query, write, cognition and snapshot tools into one map from tool id to handler, all
 * built from the same needs. The snapshot factory gives a single entry and not a list, so it goes
 * in unspread.
 */
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createCognitionTools } from "./cognition-tools";
import { createWorldQueryTools } from "./query-tools";
import { createSnapshotTool } from "./world-snapshots";
import type { WorldToolNeeds } from "./world-tool";
import { createWorldWriteTools, type WorldWriteNeeds } from "./write-tools";

export type WorldToolsNeeds = WorldToolNeeds & WorldWriteNeeds;

/** The tools on what is true in the story, and who knows it. */
export function createWorldTools(needs: WorldToolsNeeds): ToolHandlers {
  return new Map([
    ...createWorldQueryTools(needs),
    ...createWorldWriteTools(needs),
    ...createCognitionTools(needs),
    createSnapshotTool(needs),
  ]);
}
