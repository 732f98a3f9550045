import type { ImportedFont, UserPreferences } from "../../configuration/user-preferences";
import type { ModelConfigSave, RedactedModelConfig } from "../../model/model-configuration";
import type { TaskPresetResult, TaskPresetSummary } from "../../model/task-model-slots";
import { request } from "../member-kinds";

/** Settings. */
export const settingsMembers = {
  loadModelConfig: request("config:load-model").as<() => RedactedModelConfig>(),
  saveModelConfig: request("config:save-model").as<(config: ModelConfigSave) => void>(),
  isKeyEncryptionAvailable: request("config:is-key-encryption-available").as<() => boolean>(),
  loadUserPreferences: request("config:load-user-preferences").as<() => UserPreferences>(),
  saveUserPreferences: request("config:save-user-preferences").as<(config: UserPreferences) => void>(),
  listImportedFonts: request("config:list-imported-fonts").as<() => ImportedFont[]>(),
  importFonts: request("config:import-fonts").as<() => ImportedFont[]>(),
  importWallpaper: request("config:import-wallpaper").as<() => { url: string } | null>(),
  clearWallpaper: request("config:clear-wallpaper").as<() => void>(),
  listTaskPresets: request("taskPresets:list").as<() => TaskPresetSummary[]>(),
  saveTaskPreset: request("taskPresets:save").as<(input: { name: string }) => TaskPresetResult>(),
  applyTaskPreset: request("taskPresets:apply").as<(input: { name: string }) => TaskPresetResult>(),
  deleteTaskPreset: request("taskPresets:delete").as<(input: { name: string }) => TaskPresetResult>(),
};
