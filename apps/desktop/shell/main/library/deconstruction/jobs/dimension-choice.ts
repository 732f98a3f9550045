/*
 * Checks the dimensions chosen for a job against its tier. Each id is looked at first, then what
 * is left without `style` is counted by the rule of the tier. The first fault found is the answer.
 */
import { DECON_CRAFT_DIMENSION_IDS, DECON_DIMENSION_IDS, type DeconTier } from "@tessary/shared-contracts";

/** Why a job of the tier cannot have these dimensions, for the author; undefined when it can. */
export function validateDeconDimensions(tier: DeconTier, dimensions: readonly string[]): string | undefined {
  for (const [at, dim] of dimensions.entries()) {
    if (!DECON_DIMENSION_IDS.some((id) => id === dim)) return `未知维度「${dim}」——维度目录以拆书页选择器为准`;
    // `indexOf` gives the first place of an id, so a second `style` at 1 finds 0 and is refused.
    if (dimensions.indexOf(dim) < at) return `维度「${dim}」重复勾选`;
  }
  const craft = craftDimensionsOf(dimensions);
  if (tier === "coarse")
    return craft.length === 0 ? undefined : "粗拆不含手艺层维度（只能勾选风格维——细拆/深度才选手艺维度子集）";
  if (tier === "fine")
    return craft.length >= 1 && craft.length <= 3 ? undefined : "细拆须选 1-3 个手艺维度（风格维可选、不计入数量）";
  const missing = DECON_CRAFT_DIMENSION_IDS.filter((id) => !craft.includes(id));
  return missing.length === 0 ? undefined : `深度档须包含全部 12 个手艺维度（缺：${missing.join("、")}）`;
}

export const craftDimensionsOf = (dimensions: readonly string[]): string[] =>
  dimensions.filter((dim) => dim !== "style");
