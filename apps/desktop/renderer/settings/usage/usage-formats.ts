import { fallbackKindLabelKey, groupByKey, type UsageTaskRow } from "@tessary/shared-contracts";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { TASK_MODEL_SLOT_DEFS } from "../task-models/task-slots";

/** Amounts to four decimals, without the zeros at their end. */
export const formatCost = (amount: number): string => String(Number(amount.toFixed(4)));

export const formatLatency = (ms: number): string => (ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(1)}s`);

/** Local time to the minute. */
export function formatCallTime(ts: number): string {
  const time = new Date(ts);
  const two = (part: number) => String(part).padStart(2, "0");
  const day = `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
  return `${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}

/** The work that a call was made for, as the page of task models names it. */
export function taskTypeLabel(taskType: string, t: Lookup): string {
  const slot = TASK_MODEL_SLOT_DEFS.find((known) => known.slot === taskType);
  return slot ? t(slot.labelKey) : nameOf(taskType, t);
}

export type StageRow = Pick<UsageTaskRow, "taskType" | "calls" | "totalTokens">;

/** Kinds of work that the author knows by one name are one row. */
export function rowsByStage(rows: readonly StageRow[], t: Lookup): StageRow[] {
  const stages = groupByKey(rows, ({ taskType }) => taskType && taskTypeLabel(taskType, t));
  const sums = [...stages.values()].map((same) =>
    same.reduce((sum, { calls, totalTokens }) => ({
      taskType: sum.taskType,
      calls: sum.calls + calls,
      totalTokens: totalTokens === null ? sum.totalTokens : (sum.totalTokens ?? 0) + totalTokens,
    })),
  );
  return sums.sort((one, other) => (other.totalTokens ?? -1) - (one.totalTokens ?? -1));
}

export function errorKindLabel(kind: string, t: Lookup): string {
  const key = fallbackKindLabelKey(kind);
  return key ? t(key) : nameOf(kind, t);
}
