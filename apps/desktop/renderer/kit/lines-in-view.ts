import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useState } from "react";
import { scrollerOf } from "./rows-on-demand";

/** Drawn beyond each edge of the box, so that nothing is missing while the list scrolls. */
const SPARE_PX = 400;
/** The view moves in steps, so that neither every pixel nor a line that is a little higher than told draws anew. */
const STEP_PX = 200;

/**
 * For a long list whose lines have known heights, in whatever box it scrolls: the lines to draw, and the room that the
 * others take above and below them, in pixels. `WindowedRows` measures each line that it draws: a turn of the wheel
 * through thousands of cards takes it twice as long.
 */
export function useLinesInView(list: RefObject<HTMLElement | null>, lines: readonly { height: number }[]) {
  const tops = useMemo(() => topsOf(lines), [lines]);
  const total = tops.at(-1) ?? 0;
  /** How far the list has gone up past the box's top, and the height of the box. Out of sight until that is measured. */
  const [{ hidden, height }, setView] = useState({ hidden: Number.NEGATIVE_INFINITY, height: 0 });
  const measure = useCallback(() => {
    const box = list.current && scrollerOf(list.current)?.getBoundingClientRect();
    if (!list.current || !box) return;
    const seen = { hidden: box.top - list.current.getBoundingClientRect().top, height: box.height };
    const isNear = (now: number, known: number) => Math.abs(now - known) < STEP_PX;
    setView((known) => (isNear(seen.hidden, known.hidden) && isNear(seen.height, known.height) ? known : seen));
  }, [list]);
  // After every drawing: what stands above may have grown.
  useLayoutEffect(measure);
  useEffect(() => {
    const box = list.current && scrollerOf(list.current);
    if (!box) return;
    const resizes = new ResizeObserver(measure);
    resizes.observe(box);
    box.addEventListener("scroll", measure, { passive: true });
    return () => {
      resizes.disconnect();
      box.removeEventListener("scroll", measure);
    };
  }, [list, measure]);

  const { first, end } = linesWithin(tops, hidden - SPARE_PX, hidden + height + SPARE_PX);
  const above = tops[first] ?? 0;
  return { first, end, above, below: total - (tops[end] ?? total) };
}

/** Where each line begins, and behind them where the last one ends. */
function topsOf(lines: readonly { height: number }[]): number[] {
  const tops = [0];
  for (const { height } of lines) tops.push((tops.at(-1) ?? 0) + height);
  return tops;
}

function linesWithin(tops: readonly number[], from: number, to: number) {
  const count = tops.length - 1;
  const first = tops.findIndex((_, at) => at === count || (tops[at + 1] ?? 0) > from);
  const beyond = tops.findIndex((top, at) => at > first && top >= to);
  return { first, end: beyond < 0 ? count : Math.min(beyond, count) };
}
