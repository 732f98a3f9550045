import {
  clampInterfaceScale,
  clampRedlinePercent,
  clampWallpaperFrostBlur,
  clampWallpaperOpacity,
  DEFAULT_USER_PREFERENCES,
  type UserPreferences,
} from "@tessary/shared-contracts";

type HeldByOthers = "updateManifestUrl" | "usageRetentionDays" | "budgetSoftCny" | "budgetHardCny";

/** The preferences that the store holds. An empty font or wallpaper means none. */
export interface HeldPreferences extends Omit<Required<UserPreferences>, HeldByOthers | "contextCompaction"> {
  /** In whole percent. */
  contextRedlinePercent: number;
}

export function heldPreferences(stored: Partial<UserPreferences>): HeldPreferences {
  const defaults = DEFAULT_USER_PREFERENCES;
  return {
    theme: stored.theme ?? defaults.theme,
    locale: stored.locale ?? defaults.locale,
    autoCheckUpdates: stored.autoCheckUpdates ?? defaults.autoCheckUpdates,
    readingFontFamily: stored.readingFontFamily ?? "",
    readingFontWeight: stored.readingFontWeight ?? defaults.readingFontWeight,
    readingFontScale: stored.readingFontScale ?? defaults.readingFontScale,
    paragraphIndent: stored.paragraphIndent ?? defaults.paragraphIndent,
    showWordCount: stored.showWordCount ?? defaults.showWordCount,
    autoSaveEnabled: stored.autoSaveEnabled ?? defaults.autoSaveEnabled,
    autoSaveInterval: stored.autoSaveInterval ?? defaults.autoSaveInterval,
    spellCheck: stored.spellCheck ?? defaults.spellCheck,
    wordCountGoal: stored.wordCountGoal ?? defaults.wordCountGoal,
    editorLineHeight: stored.editorLineHeight ?? defaults.editorLineHeight,
    wallpaperUrl: stored.wallpaperUrl ?? "",
    wallpaperOpacity: clampWallpaperOpacity(stored.wallpaperOpacity),
    wallpaperFrostBlur: clampWallpaperFrostBlur(stored.wallpaperFrostBlur),
    interfaceScale: clampInterfaceScale(stored.interfaceScale),
    contextRedlinePercent: wholeRedlinePercent(stored.contextCompaction?.redlinePercent),
  };
}

/** What a save carries. A key without a value is left out of the file. */
export function buildPrefs(
  get: () => HeldPreferences,
  overrides: Partial<UserPreferences> = {},
): Partial<UserPreferences> {
  const held = get();
  return {
    theme: held.theme,
    locale: held.locale,
    autoCheckUpdates: held.autoCheckUpdates,
    readingFontFamily: held.readingFontFamily || undefined,
    readingFontWeight: held.readingFontWeight,
    readingFontScale: held.readingFontScale,
    paragraphIndent: held.paragraphIndent,
    showWordCount: held.showWordCount,
    autoSaveEnabled: held.autoSaveEnabled,
    autoSaveInterval: held.autoSaveInterval,
    spellCheck: held.spellCheck,
    wordCountGoal: held.wordCountGoal,
    editorLineHeight: held.editorLineHeight,
    wallpaperUrl: held.wallpaperUrl || undefined,
    wallpaperOpacity: held.wallpaperOpacity,
    wallpaperFrostBlur: held.wallpaperFrostBlur,
    interfaceScale: held.interfaceScale,
    contextCompaction: { redlinePercent: held.contextRedlinePercent },
    ...overrides,
  };
}

export function wholeRedlinePercent(value: unknown): number {
  return Math.round(clampRedlinePercent(value));
}
