/*
 * Turns the seed of a story shape into four lines of prompt text: name, form, growth rule and a
 * one-line digest of the skeleton. The digest gives line names with their marks, but only counts
 * for scenes and edges.
 */
import { PATTERN_SEEDS, type PatternSkeleton, type StructurePattern } from "./structure-patterns";

/** What the story planner is told about the chosen shape; nothing for "blank". */
export function formatPatternGuide(pattern: StructurePattern): string | undefined {
  // This also narrows the type: "blank" has no seed to look up.
  if (pattern === "blank") return undefined;
  const { name, description, growthRule, skeleton } = PATTERN_SEEDS[pattern];
  const lines = skeleton.lines.map(lineSummary).join("、");
  return [
    `【${name}】`,
    `形态：${description}`,
    `生长规则：${growthRule}`,
    `主线骨架：线[${lines}]；节点[${roleCounts(skeleton.nodes)}]；CAUSAL 边 ${skeleton.edges.length} 条`,
  ].join("\n");
}

function lineSummary(line: PatternSkeleton["lines"][number]): string {
  let summary = line.name;
  if (line.is_main_thread) summary += "（主线）";
  if (line.convergence_target) summary += " -> 交汇锚点";
  // At most one anchor mark is shown, and a world event wins over a theme.
  if (line.worldEventRef) summary += " [世界事件锚]";
  else if (line.themeRef) summary += " [主题锚]";
  if (line.visibility?.status === "hidden-until") summary += " {暗藏至交汇}";
  return summary;
}

function roleCounts(nodes: PatternSkeleton["nodes"]): string {
  // A Map keeps insertion order, so roles are listed as they first appear: two "secondary-anchor"
  // scenes and then a "core-anchor" give `2×secondary-anchor、1×core-anchor`.
  const counts = new Map<string, number>();
  for (const { role } of nodes) counts.set(role, (counts.get(role) ?? 0) + 1);
  return [...counts].map(([role, count]) => `${count}×${role}`).join("、");
}
