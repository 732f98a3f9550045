import type { WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { TIMELINE_GEOMETRY } from "./grid-geometry";

export const MINIMAP_TRACK_HEIGHT = 26;

/** At full size, in pixels. */
export const minimapTrackWidth = (columnCount: number): number => columnCount * TIMELINE_GEOMETRY.minimapColSlotWidth;

const clamp = (value: number, most: number) => Math.min(most, Math.max(0, value));

/** What the page shows of the book, on the track. All other lengths are unscaled pixels of the canvas. */
export function minimapViewportBox(
  scrollLeft: number,
  viewportWidth: number,
  contentWidth: number,
  trackWidth: number,
) {
  const content = Math.max(1, contentWidth);
  const left = (clamp(scrollLeft, content) / content) * trackWidth;
  const width = Math.max(0, (clamp(scrollLeft + viewportWidth, content) / content) * trackWidth - left);
  if (width > 0 || viewportWidth <= 0 || trackWidth <= 0) return { left, width };
  // However long the book is, the box can be seen.
  const least = Math.min(TIMELINE_GEOMETRY.minimapColSlotWidth, trackWidth);
  return { left: Math.min(left, trackWidth - least), width: least };
}

/** Brings the place at `x` of the track to the middle of the page. */
export function scrollLeftForMinimapX(
  x: number,
  trackWidth: number,
  contentWidth: number,
  viewportWidth: number,
): number {
  const share = clamp((Number.isFinite(x) ? x : 0) / Math.max(1, trackWidth), 1);
  return Math.max(0, Math.round(share * contentWidth - viewportWidth / 2));
}

/** Each lane has its own strip of the track. */
export function minimapLaneRow(lane: number, laneCount: number) {
  const share = MINIMAP_TRACK_HEIGHT / Math.max(1, laneCount);
  return { top: lane * share, height: Math.max(1, share - 1) };
}

/** The blocks of each lane as one path, a column one unit wide. A second card in a cell fills the gap to the next one. */
export function minimapLanePaths({ rows, causalSlots, causalPending, chapterTrackCount }: WorkbenchLayout) {
  const laneOf = new Map(rows.map(({ lineId }, lane) => [lineId, minimapLaneRow(lane, rows.length)]));
  const paths = new Map<string, string>();
  for (const [card, second] of [...causalSlots.values(), ...causalPending.values()]) {
    const lane = card && laneOf.get(card.lineId);
    if (!lane) continue;
    const column = card.colValue < 0 ? chapterTrackCount : card.colValue;
    const width = second ? 1 : 0.75;
    const block = `M${column} ${lane.top}h${width}v${lane.height}h-${width}z`;
    paths.set(card.lineId, (paths.get(card.lineId) ?? "") + block);
  }
  return paths;
}
