import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { actionListTool } from "./action-list-tool";
import { cardUpdates } from "./card-updates";
import type { ProjectedFieldNeeds } from "./projected-field";

export interface FieldUpdateToolsNeeds extends ProjectedFieldNeeds {}

/** The tools that change a field of the plan. */
export function createFieldUpdateTools(needs: FieldUpdateToolsNeeds): ToolHandlers {
  return new Map([actionListTool(needs, cardUpdates)]);
}
