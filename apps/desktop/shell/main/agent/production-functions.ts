/*
 * Hands the agent package the functions it calls for text, model slots, context policy and tools.
 * Each is a thin closure over the services passed in, so settings are asked for at each call and
 * not once at installation. Installation has to come before the agents first need one of them.
 */
import {
  setContextPolicyProvider,
  setExecuteToolFn,
  setGenerateTextFn,
  setTaskSlotResolver,
} from "@tessary/desktop-agent";
import type { ModelGateway } from "../model-gateway/model-gateway";
import type { ModelResolution } from "../model-gateway/resolve-model";
import type { TaskModels } from "../model-settings/task-models";
import type { ToolDispatcher } from "../tool-handlers/tool-dispatcher";
import type { PreferencesFile } from "../user-preferences/preferences-file";
import { assertAgentGenerateBodyValid } from "./generate-body-check";

/**
 * Each service is narrowed to the methods used here, except the dispatcher, which is taken whole.
 */
export interface ProductionFunctionNeeds {
  modelGateway: Pick<ModelGateway, "handleGenerateText" | "handleGenerateTextStream">;
  models: Pick<ModelResolution, "enrichSlotAssignment">;
  modelSettings: Pick<TaskModels, "readTaskModelSlots">;
  preferencesFile: Pick<PreferencesFile, "readUserPreferences">;
  toolDispatcher: ToolDispatcher;
}

/** Gives the agents what they cannot reach themselves: models, the author's settings, and the tools on a project. */
export function installProductionFunctions(needs: ProductionFunctionNeeds): void {
  const { modelGateway, models, modelSettings, preferencesFile, toolDispatcher } = needs;

  setGenerateTextFn(async (payload, signal, { onDelta, onFallback } = {}) => {
    // A payload that fails the check rejects the promise before a model is asked.
    assertAgentGenerateBodyValid(payload);
    // Whether the caller listens for deltas decides between streaming and a single answer;
    // onFallback goes along either way.
    return onDelta
      ? modelGateway.handleGenerateTextStream(payload, signal, onDelta, onFallback)
      : modelGateway.handleGenerateText(payload, signal, onFallback);
  });
  // Missing slots, or a slot without an assignment, reach enrichSlotAssignment as undefined.
  setTaskSlotResolver((slot) => models.enrichSlotAssignment(modelSettings.readTaskModelSlots()?.[slot]));
  setContextPolicyProvider(() => preferencesFile.readUserPreferences().contextCompaction);
  setExecuteToolFn((toolId, params, context) => toolDispatcher.handleToolExecute({ toolId, params, ...context }));
}
