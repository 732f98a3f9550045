import type { CSSProperties } from "react";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import { WORKBENCH_GEOMETRY, type WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { cumulativeOffsets } from "./grid-geometry";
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
  latest = keepUnchanged(latest, widths) as number[];
  return latest;
});

let latest: readonly number[] = [];

/** The style of what covers these chapters in the grid; one chapter if `last` is left out. */
export type PlaceOfChapters = (first: number, last?: number) => CSSProperties;

export function placesOfChapters(layout: WorkbenchLayout): PlaceOfChapters {
  const widths = chapterWidths(layout);
  return widths ? placesInOneTrack(widths) : placesInTracks;
}

const placesInTracks: PlaceOfChapters = (first, last = first) => ({ gridColumn: `${first + 2} / ${last + 3}` });

/** Thousands of tracks would take longer to lay out than all that is drawn, at every step of scrolling. */
const placesInOneTrack = oncePerValue((widths): PlaceOfChapters => {
  const offsets = cumulativeOffsets(widths as readonly number[]);
  return (first, last = first) => {
    const [start = 0, end = 0] = [offsets[first], offsets[last + 1]];
    return { gridColumn: 2, marginInlineStart: start, width: end - start };
  };
});
