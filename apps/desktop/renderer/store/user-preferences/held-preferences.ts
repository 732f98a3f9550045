import { type UserPreferences, userPreferencesSchema } from "@tessary/shared-contracts";

export type HeldPreferences = ReturnType<typeof heldPreferences>;

/** The preferences that the store holds. An empty font or wallpaper means none. */
export function heldPreferences(stored: Partial<UserPreferences>) {
  const {
    // Their own pages read these anew.
    updateManifestUrl,
    usageRetentionDays,
    budgetSoftCny,
    budgetHardCny,
    contextCompaction,
    ...held
  } = userPreferencesSchema.parse(stored);
  return {
    ...held,
    readingFontFamily: held.readingFontFamily ?? "",
    wallpaperUrl: held.wallpaperUrl ?? "",
    contextRedlinePercent: Math.round(contextCompaction.redlinePercent),
  };
}
