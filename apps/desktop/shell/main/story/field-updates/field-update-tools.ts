/*
 * Builds the table from which a tool is looked up by its id. Fields edited by lists of actions,
 * and those edited by named values, share one builder each and differ only in the description
 * passed in; decisions, the scene graph and the readers bring their own.
 */
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { actionListTool } from "./action-list-tool";
import { briefUpdates, namedValuesTool, preferenceUpdates } from "./brief-updates";
import { cardUpdates } from "./card-updates";
import { type DecisionUpdateNeeds, decisionUpdateTool } from "./decision-updates";
import { emotionUpdates } from "./emotion-updates";
import { episodeUpdates } from "./episode-updates";
import { growthUpdates } from "./growth-updates";
import { pacingUpdates } from "./pacing-updates";
import type { ProjectedFieldNeeds } from "./projected-field";
import { releaseUpdates } from "./release-updates";
import { createSceneGraphTools } from "./scene-graph-tools";
import { createScenePlanReaders } from "./scene-plan-readers";

export type FieldUpdateToolsNeeds = ProjectedFieldNeeds & DecisionUpdateNeeds;

/** The tools that change a field of the plan, and those that read what is planned for the scenes. */
export function createFieldUpdateTools(needs: FieldUpdateToolsNeeds): ToolHandlers {
  // Each builder yields an entry of id and handler, the last two several of them. Ids must differ,
  // because a later entry in a Map silently replaces an earlier one.
  return new Map([
    actionListTool(needs, cardUpdates),
    actionListTool(needs, episodeUpdates),
    actionListTool(needs, growthUpdates),
    actionListTool(needs, pacingUpdates),
    actionListTool(needs, emotionUpdates),
    actionListTool(needs, releaseUpdates),
    namedValuesTool(needs, briefUpdates),
    namedValuesTool(needs, preferenceUpdates),
    decisionUpdateTool(needs),
    ...createSceneGraphTools(needs),
    ...createScenePlanReaders(needs),
  ]);
}
