import { addToPicture, type PicturePaths } from "../lane-picture";
import type { TrackRange } from "../tracks-in-view";
import { type ChipLane, chapterChips } from "./chip-lanes";
import type { PackedLane } from "./pack-lane";

/** Between a chip and the sheet that is drawn for it: more than where it can be read, so that neighbours stay apart. */
const EDGE = 5;
const ORDINAL = 18;

/** The chips that a lane has in these columns as blocks. Those that are read out of order stand out. */
export function chipPaths(
  lane: ChipLane,
  columns: TrackRange,
  colOffsets: readonly number[],
  packed: PackedLane,
): PicturePaths {
  const paths = new Map<string, string>();
  for (const { nodeId, colStart, colEnd, reordered } of chapterChips(lane)) {
    if (colEnd < columns.from || colStart >= columns.to) continue;
    const box = packed.byNode.get(nodeId);
    const [left = 0, right = 0] = [colOffsets[colStart], colOffsets[colEnd + 1]];
    if (!box) continue;
    const width = right - left - 2 * EDGE;
    addToPicture(paths, "chip", `M${left + EDGE} ${box.y}h${width}v${box.height}h${-width}z`);
    const top = box.y + (box.height - ORDINAL) / 2;
    if (reordered) addToPicture(paths, "reordered", `M${left + 6} ${top}h${ORDINAL}v${ORDINAL}h${-ORDINAL}z`);
  }
  return paths;
}
