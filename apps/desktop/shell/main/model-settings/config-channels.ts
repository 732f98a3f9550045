/*
 * Connects the settings pages to the stores behind them: model configuration, task presets,
 * preferences, fonts and wallpaper. Many channels hand the request straight to a store. The two
 * saves do more: they check the input before anything is written, and they compare the state
 * before and after to tell the story index or the window about a change. The order of reading,
 * writing and comparing in them therefore matters.
 */
import type { Platform } from "@tessary/desktop-host";
import {
  clampInterfaceScale,
  isRecord,
  modelConfigSaveSchema,
  recordOf,
  validateBudgetCapsForSave,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../channels/desktop-channels";
import type { Logger } from "../logging/process-logger";
import type { AllowedPaths } from "../path-safety/allowed-paths";
import type { StoryIndex } from "../story-index/story-index";
import { createImportedFonts } from "../user-preferences/imported-fonts";
import type { PreferencesFile } from "../user-preferences/preferences-file";
import { createWallpaper } from "../user-preferences/wallpaper";
import type { ModelSettings } from "./model-config";

export interface ConfigChannelsNeeds {
  platform: Platform;
  modelSettings: ModelSettings;
  preferencesFile: PreferencesFile;
  allowedPaths: AllowedPaths;
  storyIndex: Pick<StoryIndex, "embeddingModelSaved">;
  log: Logger;
}

/** What the settings pages read and save. A save that is refused rejects the request and changes nothing. */
export function registerConfigIpc(channels: DesktopChannels, needs: ConfigChannelsNeeds): void {
  const { platform, modelSettings, preferencesFile, allowedPaths, storyIndex, log } = needs;
  const { userDataDir } = platform.app.facts;
  const fonts = createImportedFonts(userDataDir, platform.dialogs);
  const wallpaper = createWallpaper(userDataDir, platform.dialogs);
  // Done before the channels are registered, so the folder is already allowed when a page receives
  // its first picture address.
  allowedPaths.allowPath(wallpaper.wallpaperDir);

  // The functions are handed over without their object, here and below, so they must not depend on
  // `this`.
  channels.answer("config:load-model", modelSettings.readModelConfigForPages);
  channels.answer("config:save-model", async (config) => {
    // A configuration that does not fit the schema throws here, before credentials or files are
    // touched.
    const checked = modelConfigSaveSchema.parse(normalizeTaskModelsForParse(config));
    await modelSettings.prepareCredentials();
    // Read before the write, which would otherwise have replaced the former model.
    const { embeddingModel } = modelSettings.readModelConfig();
    modelSettings.writeModelConfig(checked);
    // The new model is read back, so the index learns what the settings now hold, not what the
    // page sent.
    storyIndex.embeddingModelSaved(embeddingModel, modelSettings.readModelConfig().embeddingModel);
  });
  channels.answer("config:is-key-encryption-available", async () => {
    // Awaited first, so the answer is given after the credentials have been prepared.
    await modelSettings.prepareCredentials();
    return modelSettings.isApiKeyEncryptionAvailable();
  });

  channels.answer("taskPresets:list", modelSettings.listTaskPresets);
  channels.answer("taskPresets:save", modelSettings.saveTaskPreset);
  channels.answer("taskPresets:apply", modelSettings.applyTaskPreset);
  channels.answer("taskPresets:delete", modelSettings.deleteTaskPreset);

  channels.answer("config:load-user-preferences", preferencesFile.readUserPreferences);
  channels.answer("config:save-user-preferences", (preferences) => {
    if (!isRecord(preferences)) throw new Error("The preferences to save are not a record.");
    // The text of the conflict becomes the error the page receives.
    const conflict = validateBudgetCapsForSave(preferences.budgetSoftCny, preferences.budgetHardCny);
    if (conflict) throw new Error(conflict);
    // Must be read before the save; afterwards both scales would be the same and the window would
    // not change.
    const { interfaceScale: scaleBefore } = preferencesFile.readUserPreferences();
    preferencesFile.writeUserPreferences(preferences);
    // Without a scale among the preferences the former one is used. A wish for 2 is limited to
    // 1.3, and that value is compared.
    const scale = clampInterfaceScale(preferences.interfaceScale ?? scaleBefore);
    // Every preference comes with every save, and scaling a window is no small thing.
    if (scale !== scaleBefore) void scaleWindow(scale);
  });
  // The save does not wait for this, so a failure has to be caught here. The preference is already
  // written by then and stays.
  const scaleWindow = async (scale: number) => {
    try {
      await platform.windows.current()?.setScale(scale);
    } catch (err) {
      log.warn({ err, scale }, "the window keeps its scale until the next start");
    }
  };

  channels.answer("config:list-imported-fonts", fonts.listImportedFonts);
  channels.answer("config:import-fonts", fonts.importFonts);
  channels.answer("config:import-wallpaper", wallpaper.importWallpaper);
  channels.answer("config:clear-wallpaper", wallpaper.clearWallpaper);
}

/** Pages leave an empty list behind when the last fallback of a slot goes; a stored slot has none then. */
export function normalizeTaskModelsForParse(config: unknown): unknown {
  const taskModels = recordOf(recordOf(config)?.taskModels);
  // Without a record of task models there is nothing to tidy, and the schema judges the input as
  // it is.
  if (!taskModels) return config;
  const slots = Object.entries(taskModels).map(([slot, assignment]) => {
    // {keyId, modelId, fallbacks: []} becomes {keyId, modelId}. A filled list stays, and an
    // assignment that is no record is passed on untouched for the schema to refuse or accept.
    const { fallbacks, ...rest } = recordOf(assignment) ?? {};
    return [slot, Array.isArray(fallbacks) && fallbacks.length === 0 ? rest : assignment];
  });
  // A new object is built, so the configuration passed in is not changed.
  return { ...recordOf(config), taskModels: Object.fromEntries(slots) };
}
