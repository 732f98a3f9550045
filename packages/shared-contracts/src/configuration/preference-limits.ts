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
