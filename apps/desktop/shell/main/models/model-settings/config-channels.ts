import { type ModelRef, modelConfigSaveSchema, recordOf } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ModelSettings } from "./model-config";

export interface ConfigChannelsNeeds {
  modelSettings: ModelSettings;
  /** What was embedded by the former model has to be embedded anew. */
  storyIndex: { embeddingModelSaved(before: ModelRef | undefined, after: ModelRef | undefined): void };
}

/** How the settings pages read and save models. A save that is refused rejects the request and changes nothing. */
export function registerConfigIpc(channels: DesktopChannels, { modelSettings, storyIndex }: ConfigChannelsNeeds): void {
  channels.answer("config:load-model", modelSettings.readModelConfigForPages);
  channels.answer("config:save-model", async (config) => {
    const checked = modelConfigSaveSchema.parse(normalizeTaskModelsForParse(config));
    await modelSettings.prepareCredentials();
    const { embeddingModel } = modelSettings.readModelConfig();
    modelSettings.writeModelConfig(checked);
    storyIndex.embeddingModelSaved(embeddingModel, modelSettings.readModelConfig().embeddingModel);
  });
  channels.answer("config:is-key-encryption-available", async () => {
    await modelSettings.prepareCredentials();
    return modelSettings.isApiKeyEncryptionAvailable();
  });

  channels.answer("taskPresets:list", modelSettings.listTaskPresets);
  channels.answer("taskPresets:save", modelSettings.saveTaskPreset);
  channels.answer("taskPresets:apply", modelSettings.applyTaskPreset);
  channels.answer("taskPresets:delete", modelSettings.deleteTaskPreset);
}

/** Pages leave an empty list behind when the last fallback of a slot goes; a stored slot has none then. */
function normalizeTaskModelsForParse(config: unknown): unknown {
  const taskModels = recordOf(recordOf(config)?.taskModels);
  if (!taskModels) return config;
  const slots = Object.entries(taskModels).map(([slot, assignment]) => {
    const { fallbacks, ...rest } = recordOf(assignment) ?? {};
    return [slot, Array.isArray(fallbacks) && fallbacks.length === 0 ? rest : assignment];
  });
  return { ...recordOf(config), taskModels: Object.fromEntries(slots) };
}
