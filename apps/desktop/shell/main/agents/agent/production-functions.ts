/*
 * Connects the agent package to the desktop shell by passing it five host functions: text
 * generation, task slot resolution, the context policy, tool execution and chapter landing. The
 * closures read slots and preferences when they are called, not at installation, so each call asks
 * for the settings again.
 */
import {
  type LandChapter,
  setContextPolicyProvider,
  setExecuteToolFn,
  setGenerateTextFn,
  setLandChapterFn,
  setTaskSlotResolver,
} from "@tessary/desktop-agent";
import type { UserPreferences } from "@tessary/shared-contracts";
import type { ModelGateway } from "../../models/model-gateway/model-gateway";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import type { TaskModels } from "../../models/model-settings/task-models";
import type { ToolDispatcher } from "../tool-handlers/tool-dispatcher";
import { assertAgentGenerateBodyValid } from "./generate-body-check";

export interface ProductionFunctionNeeds {
  modelGateway: Pick<ModelGateway, "handleGenerateText" | "handleGenerateTextStream">;
  models: Pick<ModelResolution, "enrichSlotAssignment" | "automaticWindowTokens">;
  modelSettings: Pick<TaskModels, "readTaskModelSlots">;
  preferencesFile: { readUserPreferences(): Pick<UserPreferences, "contextCompaction"> };
  toolDispatcher: ToolDispatcher;
  landChapter: LandChapter;
}

/** Gives the agents what they cannot reach themselves: models, the author's settings, and the tools on a project. */
export function installProductionFunctions(needs: ProductionFunctionNeeds): void {
  const { modelGateway, models, modelSettings, preferencesFile, toolDispatcher, landChapter } = needs;

  setGenerateTextFn(async (payload, signal, { onDelta, onFallback } = {}) => {
    // Stands inside the async function, so a payload that throws here comes back as a rejected
    // promise before a gateway method is called.
    assertAgentGenerateBodyValid(payload);
    // Whether a caller passes `onDelta` decides between streaming and a single answer;
    // `onFallback` goes along either way.
    return onDelta
      ? modelGateway.handleGenerateTextStream(payload, signal, onDelta, onFallback)
      : modelGateway.handleGenerateText(payload, signal, onFallback);
  });
  setTaskSlotResolver(
    (slot) => models.enrichSlotAssignment(modelSettings.readTaskModelSlots()?.[slot]),
    models.automaticWindowTokens,
  );
  setContextPolicyProvider(() => preferencesFile.readUserPreferences().contextCompaction);
  setExecuteToolFn((toolId, params, context) => toolDispatcher.handleToolExecute({ toolId, params, ...context }));
  setLandChapterFn(landChapter);
}
