import {
  isFilledText,
  listOf,
  recordOf,
  textsIn,
  type WorldPatchAxis,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import type { RunSnapshot } from "../contracts/chapter-chain";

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

/** What else is read from a chapter, by the artifact that tells of it. */
const OTHER_READINGS = { promise_emergence: "伏笔", arc_emergence: "弧的进展", "story.sync": "设定的变化" } as const;

/** What the ledgers lack of a chapter that was read back. Until it is read again, the author has to know. */
export function readingFaults(artifacts: RunSnapshot["artifacts"]): string[] {
  const namesOf = (isFaulty: (reading: Record<string, unknown>) => boolean) =>
    Object.entries(OTHER_READINGS)
      .filter(([key]) => isFaulty(recordOf(artifacts[key]) ?? {}))
      .map(([, name]) => name)
      .join("、");
  const unread = namesOf((reading) => reading.unread === true);
  const unwritten = namesOf(({ writeError }) => isFilledText(writeError));
  return [
    ...worldStateFaults(artifacts["world_state.events"]),
    ...(unread ? [`${unread}没有读成，这部分记录缺失——可重新提取`] : []),
    ...(unwritten ? [`${unwritten}读出来了，但没有写进账本——可重新提取`] : []),
  ];
}

/** What the world state lacks of a chapter, by the account of the node that wrote it. */
function worldStateFaults(worldEvents: unknown): string[] {
  const { writeErrors, failedAxes } = recordOf(worldEvents) ?? {};
  const unwritten = listOf(writeErrors).length;
  const faults = [
    unwritten > 0 && `${unwritten} 个 world-state slice 写入失败（详见日志）——可重试重提取`,
    failedAxesReason(failedAxes),
  ];
  return faults.filter((fault) => typeof fault === "string");
}
