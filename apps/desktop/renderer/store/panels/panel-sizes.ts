/** Pixels. */
export interface SizeLimits {
  initial: number;
  min: number;
  max: number;
}

export const ICON_RAIL_WIDTH = 48;
export const PROJECT_TREE_WIDTH: SizeLimits = { initial: 220, min: 160, max: 400 };
export const AGENT_PANEL_WIDTH: SizeLimits = { initial: 360, min: 280, max: 600 };

/**
 * Between 160 and 400, a size of 1000 becomes 400 and one of 100 becomes 160.
 */
export const withinLimits = (size: number, { min, max }: SizeLimits): number => Math.max(min, Math.min(max, size));
