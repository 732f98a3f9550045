/*
 * Guards the exact prompt text of the two planner guides and the consistency of the seeds behind
 * one of them. Changing a skeleton, a mark or the number of vocabulary entries means updating the
 * expectations here.
 */
import { expect, test } from "vitest";
import { formatNarrativeEnumGuide } from "./narrative-vocabularies";
import { formatPatternGuide } from "./pattern-guide";
import { PATTERN_SEEDS, type StructurePattern, structurePatternSchema } from "./structure-patterns";

test.each<[StructurePattern, string]>([
  ["anchor-single", "线[主线（主线） -> 交汇锚点]；节点[1×normal、1×core-anchor]；CAUSAL 边 1 条"],
  ["lotus-converging", "线[主线（主线） -> 交汇锚点、支线 -> 交汇锚点]；节点[2×normal、1×core-anchor]；CAUSAL 边 2 条"],
  ["main-sub-dual", "线[主线（主线） -> 交汇锚点、副线 -> 交汇锚点]；节点[2×normal、1×core-anchor]；CAUSAL 边 2 条"],
  ["progressive-jigsaw", "线[主线（主线） -> 交汇锚点]；节点[2×secondary-anchor、1×core-anchor]；CAUSAL 边 2 条"],
  ["parallel-weak", "线[平行线 [世界事件锚]]；节点[2×normal]；CAUSAL 边 0 条"],
  [
    "triple-interactive",
    "线[主线（主线） -> 交汇锚点、独立单元 [世界事件锚]、暗藏线 -> 交汇锚点 {暗藏至交汇}]；节点[3×normal、1×core-anchor]；CAUSAL 边 2 条",
  ],
])("the guide of %s sums up its skeleton", (pattern, skeleton) => {
  const lines = formatPatternGuide(pattern)?.split("\n") ?? [];
  // Name, form, growth rule and skeleton take one line each, so no seed text may contain a line
  // break.
  expect(lines).toHaveLength(4);
  expect(lines[3]).toBe(`主线骨架：${skeleton}`);
});

test("every shape but blank has a seed whose references hold", () => {
  expect(formatPatternGuide("blank")).toBeUndefined();
  // Array order counts here: seeds must be declared in the order of the enum, with "blank" as its
  // last option.
  expect([...Object.keys(PATTERN_SEEDS), "blank"]).toEqual(structurePatternSchema.options);
  for (const { skeleton } of Object.values(PATTERN_SEEDS)) {
    const scenes = new Set(skeleton.nodes.map(({ id }) => id));
    const lines = new Set(skeleton.lines.map(({ id }) => id));
    // Every scene id that edges or lines refer to; a line without a convergence target adds
    // nothing.
    const named = [
      ...skeleton.edges.flatMap(({ from, to }) => [from, to]),
      ...skeleton.lines.flatMap(({ convergence_target: target }) => target ?? []),
    ];
    // Comparing the leftovers with an empty list makes a failure show which ids dangle.
    expect(named.filter((id) => !scenes.has(id))).toEqual([]);
    expect(skeleton.nodes.flatMap(({ lineTags }) => lineTags).filter((id) => !lines.has(id))).toEqual([]);
  }
});

test("the vocabulary guide stands in three blocks under a heading", () => {
  const lines = formatNarrativeEnumGuide().split("\n");
  expect(lines).toHaveLength(22);
  expect(lines.flatMap((line, at) => (line === "" ? at : []))).toEqual([1, 9, 16]);
  expect(lines[3]).toBe("达成：得到欲望目标，爽点/满足感");
});
