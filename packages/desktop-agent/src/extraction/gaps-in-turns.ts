import { setImmediate as nextTurn } from "node:timers/promises";
import { patchesBySubject, type WorldPatch } from "@tessary/shared-contracts";
import { type AxisPerspectiveGap, detectAxisPerspectiveGaps, LAYERED_AXES } from "./perspective-gaps";

/** So many patches are folded within some 10 ms. */
const PATCHES_PER_TURN = 2500;

export interface DatedGap {
  gap: AxisPerspectiveGap;
  /** The story time at which the fact last changed. */
  changedAt: number;
}

/** The gaps of the whole ledger, subject after subject, so that those of a long novel do not hold up the window. */
export async function detectGapsInTurns(patches: readonly WorldPatch[]): Promise<DatedGap[]> {
  const gaps: DatedGap[] = [];
  for (const axis of LAYERED_AXES) {
    await nextTurn();
    const ofAxis = patches.filter((patch) => patch.axis === axis);
    let folded = 0;
    for (const own of patchesBySubject(ofAxis).values()) {
      if (folded >= PATCHES_PER_TURN) {
        await nextTurn();
        folded = 0;
      }
      gaps.push(...detectAxisPerspectiveGaps(own).map((gap) => ({ gap, changedAt: lastChange(gap, own) })));
      folded += own.length;
    }
  }
  return gaps;
}

function lastChange({ factPath }: AxisPerspectiveGap, own: readonly WorldPatch[]): number {
  return own.findLast(({ path }) => concerns(path, factPath))?.storyTime ?? 0;
}

/** A change of the fact, of a part of it, or of what it is a part of. */
function concerns(path: string, factPath: string): boolean {
  return `${factPath}/`.startsWith(`${path}/`) || path.startsWith(`${factPath}/`);
}
