/*
 * Builds the part of the reply that puts the director's proposals before the author. Each proposal
 * goes through propose, which adds a patch for the page and a line for the leader together, or
 * neither. The two plans are turned into edits against the loaded project first, while the other
 * patches arrive ready made.
 */
import { fieldEditsTo } from "@tessary/shared-contracts";
import type { ChapterCall, ReplySection } from "./chapter-call";
import { nextFieldVersion } from "./chapter-project";
import type { DirectorWork } from "./prepare-artifacts";

/** The director's plans and edits that wait for the author. */
export function directorSection({ project }: ChapterCall, work: DirectorWork): ReplySection {
  const { infoReleaseMap, emotionCurve, landedFields = [], storyDecisionPatch, decisionNote } = work;
  const lines: string[] = [];
  const metadata: Record<string, unknown> = {};

  const propose = (member: string, patch: object | undefined, line: string) => {
    if (!patch) return;
    metadata[member] = patch;
    lines.push("", line);
  };
  const planPatch = (field: "info_release_map" | "emotion_curve", data: object | undefined) => {
    // A plan that has already landed must not wait for the author a second time.
    if (!data || landedFields.includes(field)) return undefined;
    const edits = fieldEditsTo(field, project[field], data);
    // The version is one above the stored one: a stored 3 gives 4, and a field without a version
    // gives 1.
    return { type: "field_patch", field, action: "edit", data: edits, fieldVersion: nextFieldVersion(project, field) };
  };

  // The line is built before propose looks at the patch, so the count has to survive a missing
  // plan.
  propose(
    "infoReleasePatch",
    planPatch("info_release_map", infoReleaseMap),
    `已生成信息释放计划（info_release_map，${infoReleaseMap?.entries.length} 条 entry）--导演产出的信息操控指令，等待你在工作台审阅后落盘。`,
  );
  propose(
    "emotionCurvePatch",
    planPatch("emotion_curve", emotionCurve),
    `已生成情绪目标弧（emotion_curve，${emotionCurve?.points.length} 个 point）--导演产出的逐场情绪目标，等待你在工作台审阅后落盘。`,
  );
  propose(
    "sceneGraphPatch",
    work.sceneGraphPatch,
    "已生成场景图结构编辑（scene_graph，Director atomic-edit）--导演据上章审核提议的场景结构修订，等待你在工作台审阅后落盘。",
  );
  propose(
    "promiseRegistryPatch",
    work.promisePatch,
    "已生成读者债账本编辑（promise_registry，Director atomic-edit）--导演据上章审核提议的伏笔/反转修订，等待你在工作台审阅后落盘。",
  );
  propose(
    "storyDecisionsPatch",
    storyDecisionPatch,
    "已登记导演创作决策（story_decisions）--导演本章执导中的重大创作分叉留痕，等待你在工作台审阅后落盘。",
  );
  if (decisionNote) lines.push("", decisionNote);
  return { lines, metadata };
}
