/*
 * Defines the story shapes an author can choose and, for each one except "blank", a seed with
 * prompt texts and a tiny example graph. Three small builders at the end make the main line, the
 * scenes and the causal edges of those graphs. Lines, scenes and edges refer to each other by
 * plain string ids that the types cannot check, so every id must exist within its own skeleton.
 * The planner's guide reads the seeds and condenses each skeleton to one line of text.
 */
import { z } from "zod";
import type { SceneEdge, SceneLine, SceneNode } from "../scene-graph/scene-records";

/** The shape of a multi-line story. With "blank" the planner starts free. */
export const structurePatternSchema = z.enum([
  "anchor-single",
  "lotus-converging",
  "main-sub-dual",
  "progressive-jigsaw",
  "parallel-weak",
  "triple-interactive",
  "blank",
]);
export type StructurePattern = z.infer<typeof structurePatternSchema>;

/**
 * With "blank" excluded, the record of seeds fails to compile when a newly added shape has no
 * seed.
 */
type SeededPattern = Exclude<StructurePattern, "blank">;

/** Speaks the words of the scene graph, but only illustrates a shape: it is never stored as a graph. */
export interface PatternSkeleton {
  /**
   * The first three fields are required on every line. The rest are optional, and the guide turns
   * each one that is set into a mark after the line's name.
   */
  lines: readonly (Pick<SceneLine, "id" | "name" | "topology_role"> &
    Partial<Pick<SceneLine, "is_main_thread" | "convergence_target" | "worldEventRef" | "themeRef" | "visibility">>)[];
  /**
   * `lineTags` holds line ids. A scene tagged with several lines is the place where they meet.
   */
  nodes: readonly Pick<SceneNode, "id" | "role" | "lineTags">[];
  /**
   * May be empty, as in "parallel-weak", whose units have no causal link between them.
   */
  edges: readonly SceneEdge[];
}

/**
 * The material for one shape. The texts reach the planner's prompt word for word, while the
 * skeleton reaches it only as a digest.
 */
export interface PatternSeed {
  /**
   * Repeats the key under which the seed is stored; the type accepts any seeded shape here, so
   * keep the two equal when copying a seed.
   */
  id: SeededPattern;
  name: string;
  description: string;
  /** How the structure grows when the story needs more of it. */
  growthRule: string;
  skeleton: PatternSkeleton;
}

/**
 * The builders are function declarations, hoisted to the top of the module, which lets this
 * constant call them while the module loads. As `const` arrow functions below this point they
 * would throw. A new shape needs an enum value and a seed at the same position in both lists,
 * ahead of "blank".
 */
export const PATTERN_SEEDS: Readonly<Record<SeededPattern, PatternSeed>> = {
  "anchor-single": {
    id: "anchor-single",
    name: "锚点单线",
    description: "一条主线直奔核心锚点，不设支线。",
    growthRule:
      "故事要加长，就沿这条主线往深处写：在线上增设锚点场，每一个都汇向核心锚点。线数始终为一，不另开支线。锚点放在哪里、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [mainLine("n_anchor")],
      nodes: [scene("n_start", "normal", "l_main"), scene("n_anchor", "core-anchor", "l_main")],
      edges: [cause("e1", "n_start", "n_anchor")],
    },
  },
  "lotus-converging": {
    id: "lotus-converging",
    name: "总分总莲花",
    description: "多条线如花瓣般从四周向内收拢，汇于同一个全局核心锚点。",
    growthRule:
      "每新开一条支线，都要汇向同一个核心锚点。支线数量随故事需要而定，骨架只用两条线示意形态。锚点放在哪里、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [
        mainLine("n_core"),
        { id: "l_branch", name: "支线", topology_role: "converging", convergence_target: "n_core" },
      ],
      nodes: [
        scene("n_entry", "normal", "l_main"),
        scene("n_branch_start", "normal", "l_branch"),
        scene("n_core", "core-anchor", "l_main", "l_branch"),
      ],
      edges: [cause("e1", "n_entry", "n_core"), cause("e2", "n_branch_start", "n_core")],
    },
  },
  "main-sub-dual": {
    id: "main-sub-dual",
    name: "主副双线",
    description: "主线与副线各自收拢，在共享的锚点相遇。",
    growthRule:
      "每新开一条副线，都要自行收拢，并在共享的核心锚点与主线相遇。副线数量随故事需要而定，骨架只用两条线示意形态。锚点放在哪里、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [
        mainLine("n_merge"),
        { id: "l_sub", name: "副线", topology_role: "converging", convergence_target: "n_merge" },
      ],
      nodes: [
        scene("n_main_a", "normal", "l_main"),
        scene("n_sub_a", "normal", "l_sub"),
        scene("n_merge", "core-anchor", "l_main", "l_sub"),
      ],
      edges: [cause("e1", "n_main_a", "n_merge"), cause("e2", "n_sub_a", "n_merge")],
    },
  },
  "progressive-jigsaw": {
    id: "progressive-jigsaw",
    name: "递进阶梯拼图",
    description: "一条主线逐级而上，每个阶段立一个次级锚点，合在一起拼出终极目标。",
    growthRule:
      "每新增一个阶段，就添一个次级锚点，把终极目标再揭开一角；阶段与阶段以因果相承。阶段数量随故事需要而定，骨架只用两个阶段示意形态。锚点放在哪里、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [mainLine("n_final")],
      nodes: [
        scene("n_phase1", "secondary-anchor", "l_main"),
        scene("n_phase2", "secondary-anchor", "l_main"),
        scene("n_final", "core-anchor", "l_main"),
      ],
      edges: [cause("e1", "n_phase1", "n_phase2"), cause("e2", "n_phase2", "n_final")],
    },
  },
  "parallel-weak": {
    id: "parallel-weak",
    name: "并列弱主线",
    description: "若干事件单元并列于一条平行世界观线，只由一个弱的全局锚点维系，彼此永不汇合。",
    growthRule:
      "新单元加入平行世界观线，各自以世界事件或主题为锚，单元之间不连因果边。单元数量随故事需要而定，骨架只用两个单元示意形态。单元放在哪里、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [
        { id: "l_parallel", name: "平行线", topology_role: "parallel-worldview", worldEventRef: "we_world_event" },
      ],
      nodes: [scene("n_unit1", "normal", "l_parallel"), scene("n_unit2", "normal", "l_parallel")],
      edges: [],
    },
  },
  "triple-interactive": {
    id: "triple-interactive",
    name: "三线交互",
    description: "主线、独立单元与暗藏线并行，暗藏线在与主线交汇处揭出真相。",
    growthRule:
      "无论写成几条线，三种角色始终俱在：向交汇点收拢的主线，永不汇合的平行世界观独立单元，以及交汇之前一直隐而不露的暗藏线。线的数量随故事需要而定。暗藏线在哪里交汇、场景分得多细，由你按故事判断。",
    skeleton: {
      lines: [
        mainLine("n_reveal"),
        { id: "l_independent", name: "独立单元", topology_role: "parallel-worldview", worldEventRef: "we_world_event" },
        {
          id: "l_hidden",
          name: "暗藏线",
          topology_role: "converging",
          convergence_target: "n_reveal",
          visibility: { status: "hidden-until", target: "n_reveal" },
        },
      ],
      nodes: [
        scene("n_main_a", "normal", "l_main"),
        scene("n_independent_a", "normal", "l_independent"),
        scene("n_hidden_a", "normal", "l_hidden"),
        scene("n_reveal", "core-anchor", "l_main", "l_hidden"),
      ],
      edges: [cause("e1", "n_main_a", "n_reveal"), cause("e2", "n_hidden_a", "n_reveal")],
    },
  },
};

/**
 * The id is always "l_main", so a skeleton can hold one such line, and scenes on it are tagged
 * with that id. `target` must be the id of a scene in the same skeleton, in these seeds its
 * "core-anchor".
 */
function mainLine(target: string): PatternSkeleton["lines"][number] {
  return { id: "l_main", name: "主线", topology_role: "converging", is_main_thread: true, convergence_target: target };
}

/**
 * Each argument after the role is a line id: `scene("n_core", "core-anchor", "l_main",
 * "l_branch")` gives `lineTags` of `["l_main", "l_branch"]`, a scene shared by both lines.
 */
function scene(id: string, role: SceneNode["role"], ...lineTags: string[]): PatternSkeleton["nodes"][number] {
  return { id, role, lineTags };
}

/**
 * Edge ids need to be unique only within their skeleton, which is why each one starts again at
 * "e1". The guide labels its edge count as CAUSAL without looking at `type`, so another type of
 * edge would be miscounted there.
 */
function cause(id: string, from: string, to: string): SceneEdge {
  return { id, from, to, type: "CAUSAL" };
}
