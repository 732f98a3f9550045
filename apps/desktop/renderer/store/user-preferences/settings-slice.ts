import type { ImportedFont, ModelConfigSave, RedactedModelConfig, UserPreferences } from "@tessary/shared-contracts";
import { resolveLocale } from "../../locales/resolve-locale";
import type { CreateSlice } from "../create-slice";
import { createLatestRequest } from "../latest-request";
import { pageDrawn } from "../page-drawn";
import { changePreferences } from "./change-preferences";
import { injectImportedFonts } from "./fonts";
import { type HeldPreferences, heldPreferences } from "./held-preferences";
import {
  applyEditorLineHeight,
  applyLanguage,
  applyParagraphIndent,
  applyReadingFont,
  applyTheme,
  applyWallpaper,
} from "./page-appearance";

export interface SettingsSlice extends HeldPreferences {
  /** The language that every text is looked up in. */
  resolvedLocale: string;
  modelConfig: RedactedModelConfig;
  /** Empty until the main process has told it. */
  appVersion: string;
  /** In the order of their list. Their bytes are read once a window. */
  importedFontFamilies: readonly string[];
  /** Shows the change at once and saves it in the background. */
  setPreferences(change: Partial<UserPreferences>): void;
  /** Lets the author pick font files. The reading font stays as it is. */
  importFonts(): Promise<void>;
  loadImportedFonts(): Promise<void>;
  loadUserPreferences(): Promise<void>;
  /** Fails when the configuration is refused; then the stored one is back. */
  setModelConfig(config: ModelConfigSave): Promise<void>;
  loadModelConfig(): Promise<void>;
  loadAppVersion(): Promise<void>;
}

export const createSettingsSlice: CreateSlice<SettingsSlice> = (set, get, desktop) => {
  let stored: Partial<UserPreferences> = {};
  /** Since the window came up. Every save carries all of it, and so makes up for one that failed. */
  const changedByAuthor: Partial<UserPreferences> = {};
  let isSaveWaiting = false;
  const modelConfigLoads = createLatestRequest();

  function save(change: Partial<UserPreferences>) {
    Object.assign(changedByAuthor, change);
    // A slider changes its value faster than a file is written: what comes meanwhile goes along with the next write.
    if (isSaveWaiting) return;
    isSaveWaiting = true;
    const takeChanges = () => {
      isSaveWaiting = false;
      return { ...changedByAuthor };
    };
    changePreferences(desktop, takeChanges).catch((error: unknown) => {
      console.warn("[preferences] not saved; the next change carries them again:", error);
    });
  }

  function showImportedFonts(fonts: readonly ImportedFont[]) {
    injectImportedFonts(fonts);
    set({ importedFontFamilies: fonts.map(({ family }) => family) });
  }

  function showPreferences() {
    const held = heldPreferences({ ...stored, ...changedByAuthor });
    const resolvedLocale = resolveLocale(held.locale);
    applyTheme(held.theme);
    applyLanguage(resolvedLocale);
    applyReadingFont(held.readingFontFamily, held.readingFontWeight, held.readingFontScale);
    applyEditorLineHeight(held.editorLineHeight);
    applyParagraphIndent(held.paragraphIndent);
    applyWallpaper(held.wallpaperUrl);
    set({ ...held, resolvedLocale });
  }

  const initial = heldPreferences({});
  const initialLocale = resolveLocale(initial.locale);
  applyTheme(initial.theme);
  applyLanguage(initialLocale);

  return {
    ...initial,
    resolvedLocale: initialLocale,
    modelConfig: { keys: [] },
    appVersion: "",
    importedFontFamilies: [],

    // The main process scales the window as soon as the save arrives.
    setPreferences(change) {
      save(change);
      showPreferences();
    },
    async importFonts() {
      try {
        showImportedFonts(await desktop.importFonts());
      } catch (error) {
        console.warn("[preferences] no fonts were imported:", error);
      }
    },
    async loadImportedFonts() {
      // A few fonts have a hundred megabytes: the page is drawn first.
      await pageDrawn();
      try {
        showImportedFonts(await desktop.listImportedFonts());
      } catch (error) {
        console.warn("[preferences] imported fonts could not be listed:", error);
      }
    },
    async loadUserPreferences() {
      try {
        stored = await desktop.loadUserPreferences();
        showPreferences();
      } catch (error) {
        console.warn("[preferences] the window keeps its defaults:", error);
      }
    },

    async setModelConfig(modelConfig) {
      modelConfigLoads.supersede();
      set({ modelConfig });
      try {
        await desktop.saveModelConfig(modelConfig);
      } catch (error) {
        // A later save would carry what was refused, and be refused as well.
        if (get().modelConfig === modelConfig) await get().loadModelConfig();
        throw error;
      }
    },
    loadModelConfig: () =>
      modelConfigLoads.restart("", async (isNewest) => {
        try {
          const modelConfig = await desktop.loadModelConfig();
          if (isNewest()) set({ modelConfig });
        } catch (error) {
          console.warn("[models] the configuration could not be loaded:", error);
        }
      }),
    async loadAppVersion() {
      try {
        set({ appVersion: await desktop.getAppVersion() });
      } catch (error) {
        console.warn("[application] its version is not known:", error);
      }
    },
  };
};
