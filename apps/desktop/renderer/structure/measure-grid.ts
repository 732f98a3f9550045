import { startTransition, useCallback, useEffect, useLayoutEffect, useMemo, useState } from "react";
import {
  PENDING_COLUMN_SENTINEL,
  WORKBENCH_GEOMETRY,
  type WorkbenchLayout,
} from "../store/scene-graph/workbench-layout";
import { useAppStore } from "../store/use-app-store";
import { chapterWidths } from "./chapter-widths";
import {
  type CardBand,
  cumulativeOffsets,
  isUsableBand,
  nominalChapterWidths,
  type StackBands,
  stackBucketKey,
} from "./grid-geometry";

// The grid takes its sizes from what stands in it, so what is drawn over it has to ask the page. A rectangle of the page is
// in pixels of the screen and is divided by the zoom; the layout width and height of an element are not scaled.

/**
 * The zoom for whatever is measured after a drawing. Nothing on the canvas moves against the rest when it is zoomed, so the
 * measuring waits until the author pauses: it would make the page lay itself out twice at every turn of the wheel.
 */
export function useSettledZoom(): number {
  const [settled, setSettled] = useState(() => useAppStore.getState().canvasZoom);
  useEffect(
    () =>
      useAppStore.subscribe(({ canvasZoom }, before) => {
        if (canvasZoom !== before.canvasZoom) startTransition(() => setSettled(canvasZoom));
      }),
    [],
  );
  return settled;
}

type Getter = () => Element | null | undefined;

/**
 * Runs `measure` after the drawing in which one of the three changed, and then after every resize of the target and
 * scroll of the root, once a frame.
 */
export function useDomMeasure(measure: () => void, getTarget: Getter, getScrollRoot?: Getter): void {
  useLayoutEffect(() => {
    measure();
    let frame = 0;
    const measureSoon = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        measure();
      });
    };
    const target = getTarget();
    const scrollRoot = getScrollRoot?.();
    const observer = new ResizeObserver(measureSoon);
    if (target) observer.observe(target);
    scrollRoot?.addEventListener("scroll", measureSoon, { passive: true });
    return () => {
      observer.disconnect();
      scrollRoot?.removeEventListener("scroll", measureSoon);
      cancelAnimationFrame(frame);
    };
  }, [measure, getTarget, getScrollRoot]);
}

/** Sizes and where each begins. A size that is not known yet is 0. */
export interface MeasuredTracks {
  sizes: readonly number[];
  offsets: readonly number[];
}

/** The heights of the lanes, read from their labels: `data-grid-row`. `expected` holds until then. */
export const useGridGeometry = (
  container: Getter,
  rowCount: number,
  expected: readonly number[] = [],
): MeasuredTracks => useMeasuredTracks(container, rowCount, rowHeights, expected);

/** Where each column begins, and where the last one ends. The first thing in each tells its width: `data-grid-col`. */
export function useColumnOffsets(container: Getter, layout: WorkbenchLayout): readonly number[] {
  const { chapterTrackCount } = layout;
  const known = chapterWidths(layout);
  const measured = useMeasuredTracks(container, known ? 0 : chapterTrackCount + 1, columnWidths);
  return useMemo(() => {
    if (known) return cumulativeOffsets([...known, WORKBENCH_GEOMETRY.pendingColumnWidth]);
    // Measured and nominal widths do not fit together.
    const isMeasured = measured.sizes.every((width) => width > 0);
    return isMeasured ? measured.offsets : cumulativeOffsets(nominalChapterWidths(chapterTrackCount));
  }, [known, measured, chapterTrackCount]);
}

function useMeasuredTracks(
  container: Getter,
  count: number,
  read: (container: Element, count: number) => number[],
  expected: readonly number[] = [],
): MeasuredTracks {
  const [measured, setMeasured] = useState(expected);
  const measure = useCallback(() => {
    const element = container();
    const next = element ? read(element, count) : [];
    setMeasured((known) => (isSame(known, next) ? known : next));
  }, [container, count, read]);
  useDomMeasure(measure, container);
  return useMemo(() => {
    const sizes = measured.length === count ? measured : Array<number>(count).fill(0);
    return { sizes, offsets: cumulativeOffsets(sizes) };
  }, [measured, count]);
}

const isSame = (a: readonly number[], b: readonly number[]) =>
  a.length === b.length && a.every((size, place) => size === b[place]);

function rowHeights(container: Element, count: number): number[] {
  const labels = container.querySelectorAll<HTMLElement>("[data-grid-row]");
  return Array.from({ length: count }, (_, row) => labels[row]?.offsetHeight ?? 0);
}

function columnWidths(container: Element, count: number): number[] {
  const widths = Array<number>(count).fill(0);
  let missing = count;
  if (missing === 0) return widths;
  for (const element of container.querySelectorAll<HTMLElement>("[data-grid-col]")) {
    const column = Number(element.dataset.gridCol);
    if (widths[column] !== 0) continue;
    widths[column] = element.offsetWidth;
    if (element.offsetWidth > 0 && --missing === 0) break;
  }
  return widths;
}

/** Where the cards of the causal half stand, cell by cell. */
export function collectStackBands(grid: HTMLElement | null): StackBands {
  const bands = new Map<string, CardBand[]>();
  const outline = grid?.getBoundingClientRect();
  if (!grid || !outline?.width || !outline.height) return bands;
  const scale = outline.width / grid.offsetWidth;
  for (const card of grid.querySelectorAll<HTMLElement>(".scene-card")) {
    const { lineId } = card.dataset;
    const chapter = card.closest<HTMLElement>("[data-chapter]")?.dataset.chapter;
    const column = chapter === "pending" ? PENDING_COLUMN_SENTINEL : Number(chapter || Number.NaN);
    if (lineId === undefined || !Number.isInteger(column)) continue;
    const rect = card.getBoundingClientRect();
    const band = { top: (rect.top - outline.top) / scale, height: rect.height / scale };
    if (!isUsableBand(band)) continue;
    const key = stackBucketKey(lineId, column);
    const stack = bands.get(key);
    if (stack) stack.push(band);
    else bands.set(key, [band]);
  }
  return bands;
}
