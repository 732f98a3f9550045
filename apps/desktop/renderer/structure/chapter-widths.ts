import { oncePerValue } from "../store/creative-fields/once-per-value";
import { WORKBENCH_GEOMETRY, type WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { isTooLargeToDraw } from "./tracks-in-view";
import { titleUnits } from "./workbench/pack-lane";

// In pixels at zoom 1, as in `column-headers.module.css`.
const FILLED_WIDTH = 140;
const TITLE_CHARACTER = 13;
/** Beside the title: paddings and a button. */
const HEADER_EDGES = 34;

/**
 * Of a long work, of which only a part is drawn: its columns keep their widths whatever that part is, and the window need
 * not ask each cell how wide it would like to be. Undefined for a short work, whose columns follow what stands in them.
 */
export const chapterWidths = oncePerValue((value): readonly number[] | undefined => {
  const layout = value as WorkbenchLayout;
  if (!isTooLargeToDraw(layout)) return undefined;
  const widths = Array<number>(layout.chapterTrackCount).fill(WORKBENCH_GEOMETRY.chapterMinWidth);
  const widen = (chapter: number, width: number) => {
    widths[chapter] = Math.max(widths[chapter] ?? 0, Math.ceil(width));
  };
  for (const { index, title } of layout.cols) widen(index, titleUnits(title) * TITLE_CHARACTER + HEADER_EDGES);
  for (const [card] of layout.causalSlots.values()) if (card) widen(card.colValue, FILLED_WIDTH);
  return widths;
});
