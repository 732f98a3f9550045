/*
 * Connects the pages' channels to the preferences file and to the stores of fonts and wallpapers,
 * which it creates under the user data folder. Most requests go straight through to one of these.
 * Saving preferences has steps of its own: the input is checked, the former scale is read, the
 * file is written, and only then is the current window scaled if need be.
 */
import type { Platform } from "@tessary/desktop-host";
import { clampInterfaceScale, isRecord, validateBudgetCapsForSave } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createImportedFonts } from "./imported-fonts";
import type { PreferencesFile } from "./preferences-file";
import { createWallpaper } from "./wallpaper";

export interface PreferenceChannelsNeeds {
  platform: Platform;
  preferencesFile: PreferencesFile;
  allowedPaths: Pick<AllowedPaths, "allowPath">;
  log: Logger;
}

/** How pages read and save the author's preferences, and bring in fonts and a wallpaper. */
export function registerPreferencesIpc(channels: DesktopChannels, needs: PreferenceChannelsNeeds): void {
  const { platform, preferencesFile, allowedPaths, log } = needs;
  const { userDataDir } = platform.app.facts;
  const fonts = createImportedFonts(userDataDir, platform.dialogs);
  const wallpaper = createWallpaper(userDataDir, platform.dialogs);
  // Pictures are copied into this folder, so it is allowed before a channel can hand out the
  // address of one.
  allowedPaths.allowPath(wallpaper.wallpaperDir);

  // This reading throws where the other would give defaults. A page that got defaults for an
  // unreadable file could send them back and overwrite what the author had set.
  channels.answer("config:load-user-preferences", preferencesFile.readUserPreferencesToChange);
  channels.answer("config:save-user-preferences", (preferences) => {
    if (!isRecord(preferences)) throw new Error("The preferences to save are not a record.");
    const conflict = validateBudgetCapsForSave(preferences.budgetSoftCny, preferences.budgetHardCny);
    if (conflict) throw new Error(conflict);
    // Read before the write, since afterwards the file would hold the new scale and no change
    // could be seen. An unreadable file also ends the save here, with nothing written.
    const { interfaceScale: scaleBefore } = preferencesFile.readUserPreferencesToChange();
    preferencesFile.writeUserPreferences(preferences);
    // The page's number is unchecked: 2 becomes 1.3, and if 1.3 was stored already, the window is
    // left alone.
    const scale = clampInterfaceScale(preferences.interfaceScale ?? scaleBefore);
    // Every preference comes with every save, and scaling a window is no small thing.
    if (scale !== scaleBefore) void scaleWindow(scale);
  });
  // The save does not wait for this, so a failure has to be caught here or it would become an
  // unhandled rejection. By then the preferences are written, and the page's save succeeds either
  // way.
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
