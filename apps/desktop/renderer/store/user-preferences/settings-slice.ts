import {
  type BrimelDesktop,
  clampInterfaceScale,
  clampWallpaperFrostBlur,
  clampWallpaperOpacity,
  type ImportedFont,
  type ModelConfigSave,
  type RedactedModelConfig,
  type UserPreferences,
} from "@tessary/shared-contracts";
import { resolveLocale } from "../../locales/resolve-locale";
import type { CreateSlice } from "../create-slice";
import { createLatestRequest } from "../latest-request";
import { changePreferences } from "./change-preferences";
import { injectImportedFonts } from "./fonts";
import { type HeldPreferences, heldPreferences, wholeRedlinePercent } from "./held-preferences";
import {
  applyEditorLineHeight,
  applyLanguage,
  applyParagraphIndent,
  applyReadingFont,
  applyTheme,
  applyWallpaper,
} from "./page-appearance";

/** Each setter shows its value at once and saves it in the background. */
export interface SettingsSlice extends HeldPreferences {
  /** The language that every text is looked up in. */
  resolvedLocale: string;
  modelConfig: RedactedModelConfig;
  /** Empty until the main process has told it. */
  appVersion: string;
  /** In the order of their list. Their bytes are read once a window. */
  importedFontFamilies: readonly string[];
  setTheme(theme: string): void;
  setLocale(locale: string): void;
  setReadingFontFamily(family: string): void;
  setReadingFontWeight(weight: number): void;
  setReadingFontScale(scale: number): void;
  setAutoCheckUpdates(on: boolean): void;
  setParagraphIndent(on: boolean): void;
  setShowWordCount(on: boolean): void;
  setAutoSaveInterval(milliseconds: number): void;
  setSpellCheck(on: boolean): void;
  setWordCountGoal(words: number): void;
  setEditorLineHeight(value: number): void;
  /** Lets the author pick font files. The reading font stays as it is. */
  importFonts(): Promise<void>;
  setWallpaperUrl(url: string): void;
  setWallpaperOpacity(opacity: number): void;
  setWallpaperFrostBlur(pixels: number): void;
  setInterfaceScale(scale: number): void;
  setContextRedlinePercent(percent: number): void;
  /** Saves the switch for automatic saving, which `setAutoSaveEnabled` only turns. */
  persistPreferences(): void;
  loadUserPreferences(): Promise<void>;
  /** Fails when the configuration is refused; then the stored one is back. */
  setModelConfig(config: ModelConfigSave): Promise<void>;
  loadModelConfig(): Promise<void>;
  loadAppVersion(): Promise<void>;
}

type HeldAsStored = Omit<HeldPreferences, "readingFontFamily" | "wallpaperUrl" | "contextRedlinePercent">;

export const createSettingsSlice: CreateSlice<SettingsSlice> = (set, get, desktop) => {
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

  function keep(change: Partial<HeldAsStored>) {
    set(change);
    save(change);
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

    setTheme(theme) {
      applyTheme(theme);
      keep({ theme });
    },
    setLocale(locale) {
      const resolvedLocale = resolveLocale(locale);
      applyLanguage(resolvedLocale);
      set({ locale, resolvedLocale });
      save({ locale });
    },
    setReadingFontFamily(family) {
      const readingFontFamily = family.trim();
      set({ readingFontFamily });
      showReadingFont(get());
      save({ readingFontFamily: readingFontFamily || undefined });
    },
    setReadingFontWeight(readingFontWeight) {
      keep({ readingFontWeight });
      showReadingFont(get());
    },
    setReadingFontScale(readingFontScale) {
      keep({ readingFontScale });
      showReadingFont(get());
    },
    setAutoCheckUpdates: (autoCheckUpdates) => keep({ autoCheckUpdates }),
    setParagraphIndent(paragraphIndent) {
      applyParagraphIndent(paragraphIndent);
      keep({ paragraphIndent });
    },
    setShowWordCount: (showWordCount) => keep({ showWordCount }),
    setAutoSaveInterval: (autoSaveInterval) => keep({ autoSaveInterval }),
    setSpellCheck: (spellCheck) => keep({ spellCheck }),
    setWordCountGoal: (wordCountGoal) => keep({ wordCountGoal }),
    setEditorLineHeight(editorLineHeight) {
      applyEditorLineHeight(editorLineHeight);
      keep({ editorLineHeight });
    },
    async importFonts() {
      try {
        showImportedFonts(await desktop.importFonts());
      } catch (error) {
        console.warn("[preferences] no fonts were imported:", error);
      }
    },
    setWallpaperUrl(wallpaperUrl) {
      applyWallpaper(wallpaperUrl);
      set({ wallpaperUrl });
      save({ wallpaperUrl: wallpaperUrl || undefined });
    },
    setWallpaperOpacity: (opacity) => keep({ wallpaperOpacity: clampWallpaperOpacity(opacity) }),
    setWallpaperFrostBlur: (pixels) => keep({ wallpaperFrostBlur: clampWallpaperFrostBlur(pixels) }),
    // The main process scales the window as soon as the save arrives.
    setInterfaceScale: (scale) => keep({ interfaceScale: clampInterfaceScale(scale) }),
    setContextRedlinePercent(percent) {
      const redlinePercent = wholeRedlinePercent(percent);
      set({ contextRedlinePercent: redlinePercent });
      save({ contextCompaction: { redlinePercent } });
    },
    persistPreferences: () => save({ autoSaveEnabled: get().autoSaveEnabled }),

    async loadUserPreferences() {
      try {
        const stored = await desktop.loadUserPreferences();
        const held = heldPreferences({ ...stored, ...changedByAuthor });
        const resolvedLocale = resolveLocale(held.locale);
        applyTheme(held.theme);
        applyLanguage(resolvedLocale);
        showReadingFont(held);
        applyEditorLineHeight(held.editorLineHeight);
        applyParagraphIndent(held.paragraphIndent);
        applyWallpaper(held.wallpaperUrl);
        set({ ...held, resolvedLocale });
        void loadImportedFonts(desktop).then((fonts) => fonts && showImportedFonts(fonts));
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

function showReadingFont({ readingFontFamily, readingFontWeight, readingFontScale }: HeldPreferences): void {
  applyReadingFont(readingFontFamily, readingFontWeight, readingFontScale);
}

/** A few fonts have a hundred megabytes: the page is drawn first. */
async function loadImportedFonts(desktop: BrimelDesktop): Promise<ImportedFont[] | undefined> {
  if (typeof document === "undefined") return undefined;
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  try {
    return await desktop.listImportedFonts();
  } catch (error) {
    console.warn("[preferences] imported fonts could not be listed:", error);
    return undefined;
  }
}
