import { listOf, recordOf, textsIn, type WorldPatchAxis, worldPatchAxisSchema } from "@tessary/shared-contracts";

const AXIS_NAMES: Readonly<Record<WorldPatchAxis, string>> = {
  physical: "物理",
  cognitive: "认知",
  emotional: "情绪",
  relational: "关系",
  factional: "势力",
};

/** What the author is told when no reply of the model could be read for some axes. Nothing when there are none. */
export function failedAxesReason(failedAxes: unknown): string | undefined {
  const failed = textsIn(failedAxes);
  const names = worldPatchAxisSchema.options.filter((axis) => failed.includes(axis)).map((axis) => AXIS_NAMES[axis]);
  return names.length > 0 ? `世界状态的${names.join("、")}轴没有读成，这部分记录缺失——可重新提取` : undefined;
}

/** What the world state lacks of a chapter, by the account of the node that wrote it. */
export function worldStateFaults(worldEvents: unknown): string[] {
  const { writeErrors, failedAxes } = recordOf(worldEvents) ?? {};
  const unwritten = listOf(writeErrors).length;
  const faults = [
    unwritten > 0 && `${unwritten} 个 world-state slice 写入失败（详见日志）——可重试重提取`,
    failedAxesReason(failedAxes),
  ];
  return faults.filter((fault) => typeof fault === "string");
}
