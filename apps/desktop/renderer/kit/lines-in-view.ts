import { useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { scrollerOf } from "./scroller-of";

/** Drawn beyond each edge of the box, so that nothing is missing while the list scrolls. */
const SPARE_PX = 400;
/** The view moves in steps, so that neither every pixel nor a line that is a little higher than told draws anew. */
const STEP_PX = 200;

/**
 * For a long list whose lines have known heights, in whatever box it scrolls: the lines to draw, from `first` up to `end`.
 * `list` is the ref of the element that holds them, and its padding stands for all others. `WindowedRows` measures each
 * line that it draws, so a turn of the wheel through thousands of them takes it twice as long: it is for lines whose
 * heights only the browser knows.
 *
 * `heights` are pixels: one number for every line, or one for each. Keep a list the same object while it is the same.
 */
export function useLinesInView(count: number, heights: number | readonly number[]) {
  const tops = useMemo(() => topsOf(count, heights), [count, heights]);
  /** How far the list has gone up past the box's top, and the height of the box. Out of sight until that is measured. */
  const [{ hidden, height }, setView] = useState({ hidden: Number.NEGATIVE_INFINITY, height: 0 });
  const drawn = useRef<HTMLElement>(null);
  const measure = useCallback(() => {
    const box = drawn.current && scrollerOf(drawn.current)?.getBoundingClientRect();
    if (!drawn.current || !box) return;
    const seen = { hidden: box.top - drawn.current.getBoundingClientRect().top, height: box.height };
    const isNear = (now: number, known: number) => Math.abs(now - known) < STEP_PX;
    setView((known) => (isNear(seen.hidden, known.hidden) && isNear(seen.height, known.height) ? known : seen));
  }, []);
  // After every drawing: what stands above may have grown.
  useLayoutEffect(measure);
  const list = useCallback(
    (element: HTMLElement | null) => {
      drawn.current = element;
      if (!element) return;
      const box = scrollerOf(element);
      const resizes = new ResizeObserver(measure);
      if (box) resizes.observe(box);
      box?.addEventListener("scroll", measure, { passive: true });
      return () => {
        drawn.current = null;
        resizes.disconnect();
        box?.removeEventListener("scroll", measure);
      };
    },
    [measure],
  );

  const { first, end } = linesWithin(tops, hidden - SPARE_PX, hidden + height + SPARE_PX);
  const above = tops[first] ?? 0;
  const below = (tops[count] ?? 0) - (tops[end] ?? 0);
  return { list, first, end, paddingBlock: `${above}px ${below}px` };
}

/** Where each line begins, and behind them where the last one ends. */
function topsOf(count: number, heights: number | readonly number[]): number[] {
  const tops = [0];
  for (let line = 0; line < count; line++) {
    tops.push((tops[line] ?? 0) + (typeof heights === "number" ? heights : (heights[line] ?? 0)));
  }
  return tops;
}

function linesWithin(tops: readonly number[], from: number, to: number) {
  const count = tops.length - 1;
  const first = tops.findIndex((_, at) => at === count || (tops[at + 1] ?? 0) > from);
  const beyond = tops.findIndex((top, at) => at > first && top >= to);
  return { first, end: beyond < 0 ? count : Math.min(beyond, count) };
}
