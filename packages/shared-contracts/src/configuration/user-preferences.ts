import { z } from "zod";
import { isFilledText } from "../text/record";

export const INTERFACE_SCALE_PRESETS = [0.85, 1, 1.15, 1.3] as const;
export const INTERFACE_SCALE_MIN = 0.85;
export const INTERFACE_SCALE_DEFAULT = 1;
export const INTERFACE_SCALE_MAX = 1.3;

export const USAGE_RETENTION_DAYS_DEFAULT = 90;
export const USAGE_RETENTION_DAYS_MIN = 7;
export const USAGE_RETENTION_DAYS_MAX = 730;

export const BUDGET_CNY_MAX = 1_000_000;

export const DEFAULT_REDLINE_PERCENT = 95;
export const REDLINE_PERCENT_MIN = 50;
export const REDLINE_PERCENT_MAX = 100;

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

// The values below come from a file that people edit, or from an unchecked request: anything is accepted.

export function clampInterfaceScale(value: unknown): number {
  return clampNumber(value, INTERFACE_SCALE_MIN, INTERFACE_SCALE_MAX) ?? INTERFACE_SCALE_DEFAULT;
}

export function clampUsageRetentionDays(value: unknown): number {
  return clampNumber(value, USAGE_RETENTION_DAYS_MIN, USAGE_RETENTION_DAYS_MAX) ?? USAGE_RETENTION_DAYS_DEFAULT;
}

export function clampRedlinePercent(value: unknown): number {
  return clampNumber(value, REDLINE_PERCENT_MIN, REDLINE_PERCENT_MAX) ?? DEFAULT_REDLINE_PERCENT;
}

export function clampWallpaperOpacity(value: unknown): number {
  return clampNumber(value, 0.1, 1) ?? 1;
}

/** In whole pixels. */
export function clampWallpaperFrostBlur(value: unknown): number {
  return Math.round(clampNumber(value, 0, 50) ?? 0);
}

/** A cap that is missing, unreadable or not above 0 is no cap. */
export function clampBudgetCny(value: unknown): number | undefined {
  const amount = clampNumber(value, 0, BUDGET_CNY_MAX);
  return amount === 0 ? undefined : amount;
}

export interface BudgetCaps {
  softCny: number | undefined;
  hardCny: number | undefined;
  /** The soft cap lay above the hard one and was lowered to it. */
  softClampedToHard: boolean;
}

export function normalizeBudgetCaps(softCny: unknown, hardCny: unknown): BudgetCaps {
  const soft = clampBudgetCny(softCny);
  const hard = clampBudgetCny(hardCny);
  const softClampedToHard = soft !== undefined && hard !== undefined && soft > hard;
  return { softCny: softClampedToHard ? hard : soft, hardCny: hard, softClampedToHard };
}

/** The message that refuses the pair, or null when it may be saved. */
export function validateBudgetCapsForSave(softCny: unknown, hardCny: unknown): string | null {
  const { hardCny: hard, softClampedToHard } = normalizeBudgetCaps(softCny, hardCny);
  return softClampedToHard ? `软线金额（¥${clampBudgetCny(softCny)}）须不大于硬线金额（¥${hard}）` : null;
}

function clampNumber(value: unknown, min: number, max: number): number | undefined {
  if (typeof value !== "number" || !Number.isFinite(value)) return undefined;
  return Math.min(max, Math.max(min, value));
}
