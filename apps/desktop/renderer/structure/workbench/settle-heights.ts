import { useLayoutEffect, useRef, useState } from "react";
import { chipHeightFromContent } from "./pack-lane";

// Only the window knows where a title breaks. Chips are packed by estimate, measured before the frame is shown, and packed
// again until the heights agree.

/** By scene, for each line. A lane whose heights stay keeps its map. */
export type ChipHeights = ReadonlyMap<string, LaneHeights>;
export type LaneHeights = ReadonlyMap<string, number>;

const NOT_MEASURED: ChipHeights = new Map();
/** Corrections in a row: heights that depend on the packing itself would never agree. */
const MAX_SETTLE_ROUNDS = 8;
/** In pixels: two heights that differ by less are the same. */
const HEIGHT_EPSILON = 0.5;

/** Measures after every drawing in which one of `causes` has changed. */
export function useSettledHeights(getLanes: () => Element | null, causes: readonly unknown[]): ChipHeights {
  const [heights, setHeights] = useState(NOT_MEASURED);
  const rounds = useRef(0);
  const hasWarned = useRef(false);
  useLayoutEffect(() => {
    const measured = measureChips(getLanes());
    if (measured.size === 0) return;
    const next = withKnownLanes(heights, measured);
    if (next === heights) {
      rounds.current = 0;
    } else if (rounds.current < MAX_SETTLE_ROUNDS) {
      rounds.current++;
      setHeights(next);
    } else if (!hasWarned.current) {
      hasWarned.current = true;
      console.warn(
        "[workbench] skyline settle 熔断：实测高连续不等值（敌意/非幂等测量形态）——停用本轮校正，保持最后装填",
      );
    }
  }, [getLanes, heights, ...causes]);
  return heights;
}

function measureChips(lanes: Element | null): Map<string, LaneHeights> {
  const measured = new Map<string, Map<string, number>>();
  for (const title of lanes?.querySelectorAll<HTMLElement>("[data-measured-title]") ?? []) {
    const { nodeId, lineId } = title.parentElement?.dataset ?? {};
    // Unscaled, whatever the zoom.
    const height = title.scrollHeight;
    if (nodeId === undefined || lineId === undefined || height <= 0) continue;
    const lane = measured.get(lineId) ?? new Map();
    measured.set(lineId, lane.set(nodeId, chipHeightFromContent(height)));
  }
  return measured;
}

/** Gives back `known` when nothing has changed. */
function withKnownLanes(known: ChipHeights, measured: Map<string, LaneHeights>): ChipHeights {
  let isSame = known.size === measured.size;
  for (const [lineId, heights] of measured) {
    const before = known.get(lineId);
    if (before && chipHeightsEqual(before, heights)) measured.set(lineId, before);
    else isSame = false;
  }
  return isSame ? known : measured;
}

export function chipHeightsEqual(stored: LaneHeights | undefined, measured: LaneHeights): boolean {
  if (stored === measured) return true;
  if (stored?.size !== measured.size) return false;
  return [...stored].every(([nodeId, height]) => {
    const other = measured.get(nodeId);
    return other !== undefined && Math.abs(other - height) <= HEIGHT_EPSILON;
  });
}
