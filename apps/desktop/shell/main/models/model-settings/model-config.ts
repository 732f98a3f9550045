import type { CredentialCipher } from "@tessary/desktop-host";
import {
  type ApiKeyEntry,
  type ModelConfig,
  type ModelConfigSave,
  type RedactedModelConfig,
  resolveModelInfo,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { createDesignatedModels } from "./designated-models";
import { createKeyFiles } from "./key-files";
import { createKeyProtection } from "./key-protection";
import { readOlderProfiles } from "./older-profiles";
import { createTaskModels } from "./task-models";
import { createTaskPresets } from "./task-presets";

export interface ModelSettingsNeeds {
  home: string;
  credentials: CredentialCipher;
  log: Logger;
}

export type ModelSettings = ReturnType<typeof createModelSettings>;

/** The author's model configuration. Nothing of it is kept in memory: every call reads what the files say now. */
export function createModelSettings({ home, credentials, log }: ModelSettingsNeeds) {
  const protection = createKeyProtection(credentials, log);
  const keyFiles = createKeyFiles({ home, protection, log });
  const designated = createDesignatedModels(home);
  const taskModels = createTaskModels(home, log);
  const taskPresets = createTaskPresets({ home, taskModels, log });

  const migrateFromProfiles = (): void => {
    const keys = readOlderProfiles(home, log);
    if (keys.length > 0) keyFiles.createWith(keys);
  };

  const readModelConfig = (): ModelConfig => {
    if (!keyFiles.exist()) migrateFromProfiles();
    return {
      keys: keyFiles.exist() ? healDerivedModelFields(keyFiles.readKeys()) : [],
      embeddingModel: designated.readEmbeddingModel(),
      rerankModel: designated.readRerankModel(),
      visionModel: designated.readVisionModel(),
      taskModels: taskModels.readTaskModelSlots(),
      activePreset: taskPresets.readActiveTaskPreset(),
    };
  };

  return {
    ...taskModels,
    ...taskPresets,
    /** For other credentials of the author that lie in configuration files. */
    encrypt: protection.encrypt,
    decrypt: protection.decrypt,
    isApiKeyEncryptionAvailable: protection.isApiKeyEncryptionAvailable,
    credentialProblem: protection.credentialProblem,
    /** Early in a run, the key that opens the stored credentials may still be on its way. */
    prepareCredentials: credentials.prepare,

    readModelConfig,

    /** The configuration that the pages edit and send back. */
    readModelConfigForPages(): RedactedModelConfig {
      const config = readModelConfig();
      keyFiles.noteShownKeys(config.keys);
      designated.noteShownModels(config);
      taskModels.noteShownSlots(config.taskModels);
      return redactModelConfig(config);
    },

    /**
     * Only what the pages held can be missing because the author removed it; what could not be read for them stays. The
     * slots are the author's own choice from now on, whichever preset they came from.
     */
    writeModelConfig(config: ModelConfigSave): void {
      const slots = taskModels.slotsToSave(config.taskModels);
      keyFiles.writeKeys(config.keys);
      designated.writeEmbeddingModel(config.embeddingModel);
      designated.writeRerankModel(config.rerankModel);
      designated.writeVisionModel(config.visionModel);
      if (slots) taskModels.writeTaskModels(slots);
      taskModels.noteShownSlots(config.taskModels);
    },
  };
}

/** The form for the pages, which never see a credential. */
function redactModelConfig(config: ModelConfig): RedactedModelConfig {
  return { ...config, keys: config.keys.map((key) => ({ ...key, apiKey: "" })) };
}

/**
 * The catalogue knows better than a file written by an earlier version what a model can do and what it is called. Only
 * the command-line agent names its models itself.
 */
function healDerivedModelFields(keys: readonly ApiKeyEntry[]): ApiKeyEntry[] {
  return keys.map((key) => ({
    ...key,
    models: key.models.map((model) => {
      const { capability, alias } = resolveModelInfo(model.id);
      const keepsAlias = key.protocol === "antigravity-cli" && model.alias.trim() !== "";
      return { ...model, capability, alias: keepsAlias ? model.alias : alias };
    }),
  }));
}
