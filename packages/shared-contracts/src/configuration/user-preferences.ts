import { z } from "zod";
import { isFilledText } from "../text/record";
import {
  clampBudgetCny,
  clampInterfaceScale,
  clampRedlinePercent,
  clampUsageRetentionDays,
  clampWallpaperFrostBlur,
  clampWallpaperOpacity,
  DEFAULT_REDLINE_PERCENT,
} from "./preference-limits";

const givenText = z.string().refine(isFilledText).optional().catch(undefined);
const anything = z.unknown().optional();

/**
 * What the author sets for every project on this computer: the one list of preferences, in the order of their file. It
 * reads whatever it is given, for the file is edited by hand: what is missing or of another kind is the default.
 */
export const userPreferencesSchema = z.object({
  /** "system", "light" or "dark" */
  theme: z.string().catch("system"),
  /** "system", "zh-CN" or "en-US" */
  locale: z.string().catch("system"),
  autoCheckUpdates: z.boolean().catch(true),
  updateManifestUrl: givenText,
  readingFontFamily: givenText,
  readingFontWeight: z.number().catch(400),
  readingFontScale: z.number().catch(1),
  paragraphIndent: z.boolean().catch(true),
  showWordCount: z.boolean().catch(true),
  autoSaveEnabled: z.boolean().catch(true),
  /** Milliseconds from the last keystroke to the automatic save. */
  autoSaveInterval: z.number().catch(1500),
  spellCheck: z.boolean().catch(false),
  /** 0 switches the goal off. */
  wordCountGoal: z.number().catch(0),
  editorLineHeight: z.number().catch(1.75),
  /** How full the model's context window gets, in percent, before an agent's context is compacted. */
  contextCompaction: z
    .object({ redlinePercent: anything.transform(clampRedlinePercent) })
    .catch({ redlinePercent: DEFAULT_REDLINE_PERCENT }),
  wallpaperUrl: givenText,
  wallpaperOpacity: anything.transform(clampWallpaperOpacity),
  wallpaperFrostBlur: anything.transform(clampWallpaperFrostBlur),
  interfaceScale: anything.transform(clampInterfaceScale),
  usageRetentionDays: anything.transform(clampUsageRetentionDays),
  /** Yuan a month at which the author is warned. */
  budgetSoftCny: z.unknown().transform(clampBudgetCny).optional(),
  /** Yuan a month at which further model calls are refused. */
  budgetHardCny: z.unknown().transform(clampBudgetCny).optional(),
});

export type UserPreferences = z.infer<typeof userPreferencesSchema>;

export const DEFAULT_USER_PREFERENCES: Readonly<UserPreferences> = Object.freeze(userPreferencesSchema.parse({}));

export interface ImportedFont {
  family: string;
  /** The whole font file as a data address. */
  dataUrl: string;
}
