import type { Material } from "@tessary/shared-contracts";

/** What the model should know of the source. Ends in an empty line, or is empty itself. */
export function buildProvenanceBlock({ name, provenance: { author, description } }: Material): string {
  const lines = Object.entries({ 标题: name, 作者: author, 简介: description })
    .map(([label, value]) => [label, value?.trim()])
    .filter(([, value]) => value)
    .map(([label, value]) => `${label}：${value}`);
  return lines.length > 0 ? `【材料信息】\n${lines.join("\n")}\n\n` : "";
}
