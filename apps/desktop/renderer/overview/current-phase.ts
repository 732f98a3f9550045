import type { OutlinePhase } from "@tessary/shared-contracts";
import { numOrZero } from "../outline/phase-scenes";

/** The phase in which the last chapter falls, by the chapters that each phase was planned for. -1 without phases. */
export function currentPhaseIndex(
  phases: readonly Pick<OutlinePhase, "estimated_chapters">[],
  chapters: readonly { sortOrder: number }[],
): number {
  const lastChapter = chapters.reduce((last, { sortOrder }) => Math.max(last, sortOrder + 1), 1);
  let planned = 0;
  const index = phases.findIndex(({ estimated_chapters }) => {
    planned += numOrZero(estimated_chapters);
    return lastChapter <= Math.max(planned, 1);
  });
  return index === -1 ? phases.length - 1 : index;
}
